/** The storage layer as the rest of the app sees it. */

export { ACTIVE_SLOT_ITEM, databaseFileOf, primarySlotOf, SLOTS_TO_ERASE } from "@/utils/slots";
export * from "./callHistory";
export * from "./channelFeed";
export { databaseFolder } from "./connection/databaseFile";
export * from "./contacts";
export * from "./core";
export * from "./fieldEnvelope";
export * from "./groups";
export * from "./identityRows";
export * from "./messages";
export * from "./messages/arrivals";
export * from "./messages/chatState";
export * from "./messages/deliveryStatus";
export * from "./messages/fromFuture";
export * from "./messages/pages";
export {
  isPastText,
  loadPastTexts,
  type PastText,
  wasBlockedThen,
} from "./messages/pastTexts";
export { MAX_REPEAT_AGE_MS } from "./messages/placeInChat";
export { isFromBeforeMember, lastBeforeOvertaken, previousText } from "./messages/previousText";
export { countRepeats, isOftenRepeated, mayRepeat } from "./messages/repeatLimit";
export { reactionsOf } from "./messages/rows";
export * from "./messages/search";
export * from "./messages/sentMessages";
export {
  deletionJobId,
  loadTakenBack,
  loadTakenBackOf,
  type TakenBack,
  takeBack,
} from "./messages/takenBack";
export {
  askForGaps,
  findMissingTexts,
  loadGaps,
  loadSendersOfGaps,
  type NamedText,
  renewRequests,
} from "./messages/textGaps";
export * from "./messages/unaskedMedia";
export {
  countSinceUnread,
  getAllUnread,
  getAllUnreadCounts,
  hasExpiredUnread,
  markUnread,
  resetUnread,
  type Unread,
} from "./messages/unread";
export * from "./messages/wholeChats";
export * from "./outbox";
export { perProfile } from "./perProfile";
export * from "./polls";
export * from "./prekeys";
export { changeRemovedContact, getRemovedContact } from "./removedContacts";
export * from "./replacedSigningKeys";
export * from "./restores";
export * from "./scheduledMessages";
export { missedName } from "./sessions/handledEnvelopes";
export * from "./sessions/prekeySets";
export * from "./sessions/ratchetSessions";
export * from "./sessions/receivedSessions";
export { forgetUnheard, loadHearing, loadUnheard, noteUnheard } from "./sessions/unheard";
export { noteUnreadable, unreadableSince } from "./sessions/unreadable";
export { findUnneededStaged } from "./stagedFiles";
export { endWakeUp, loadWakeUps, saveWakeUp } from "./wakeUps";
export * from "./wipe";
