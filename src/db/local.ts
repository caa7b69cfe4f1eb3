/** The storage layer as the rest of the app sees it. */

export * from "./arrivals";
export * from "./callHistory";
export * from "./channelFeed";
export * from "./chatState";
export * from "./contacts";
export * from "./core";
export { databaseFolder } from "./databaseFile";
export * from "./deliveryStatus";
export * from "./fieldEnvelope";
export * from "./groups";
export * from "./handledEnvelopes";
export * from "./identityRows";
export { mediaUrisOfRows } from "./mediaUses";
export { wipeMediaFiles } from "./messageMedia";
export * from "./messagePages";
export * from "./messageSearch";
export * from "./messages";
export * from "./outbox";
export * from "./polls";
export * from "./prekeySets";
export * from "./prekeys";
export * from "./ratchetSessions";
export * from "./receivedSessions";
export * from "./scheduledMessages";
export { databaseFileOf, primarySlotOf } from "./slots";
export * from "./wipe";
