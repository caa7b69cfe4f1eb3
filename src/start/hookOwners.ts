/*
 * Ties hooks to the functions that answer them, so that a caller needs only the module that
 * declares the hook and not the one that does the work. All of it happens once, while the module
 * loads, and nothing is kept here. The imports are evaluated before the first register call, so
 * none of them may call one of these hooks while loading. boot imports this module first, because
 * startApp soon calls registerForPush and syncAppBadge. Owners that fit are passed as they are; a
 * wrapper stands where a result is converted, steps are put in order or a store is read at the
 * time of the call.
 */
import { endAllCalls, endAllCallsAndTell, endCallWith } from "@/calls/endAll";
import { attachGroupCallHandlers, wantGroupCall } from "@/calls/group";
import { attachCallHandlers, noteCalleeOffline, settleCall } from "@/calls/oneToOne";
import { isAnyCallRunning } from "@/calls/running";
import { dispatchSealedCallSignal } from "@/calls/signalRouter";
import { getVoipTokenForUnregister } from "@/calls/systemCallScreen";
import { startCallWakeService, stopCallWakeService, syncCallWakeLabels } from "@/calls/wakeService";
import { themedAlert } from "@/components/themedAlert";
import { drawOnSheet } from "@/components/whiteSheets";
import { greetContacts, preKeyRelay } from "@/crypto/prekeys";
import { finishInterruptedWipeFirst } from "@/db/core";
import * as wipe from "@/db/wipe";
import i18n, { resolveActiveLocale, tAsync } from "@/i18n";
import { registerTorBeforeStart } from "@/net/tor";
import { applyStoredSettings } from "@/net/torSettings";
import { isDisguiseActive, neutralContent } from "@/notifications/disguise";
import { clearNotifyShare } from "@/notifications/notifyShare";
import * as push from "@/notifications/push";
import { dismissChannelPosts, notifyOfChannelPosts } from "@/notifications/push/channelPosts";
import { post } from "@/notifications/push/notify";
import { bindUnifiedPushEndpoint, disableUnifiedPush } from "@/notifications/unifiedPush";
import { drawOnWhite } from "@/platform/pictures/onWhite";
import { WEBRTC_AVAILABLE } from "@/runtime/capabilities";
import * as services from "@/runtime/services";
import { channelRequests } from "@/socket/channels/requests";
import { connect, disconnect, relayForPreKeys } from "@/socket/client";
import { unregisterPushForActiveIdentity } from "@/socket/connection/pushWithdrawal";
import { repeatLeaving } from "@/socket/groups/leaving";
import { returnToOwner } from "@/socket/groups/ownersList";
import { receiveGroupMessage } from "@/socket/groups/receive";
import { rekeyGroupAfterRemoval } from "@/socket/groups/rekey";
import {
  announce,
  forgetGroupAvatarSent,
  repeatToMember,
  resendToGroup,
  sendOnceAnswered,
} from "@/socket/groups/send";
import { readWaitingFor } from "@/socket/groups/waiting";
import { bindEndpoint } from "@/socket/mailboxSocket";
import {
  repeatInGroups,
  resumeSending,
  sendGroupHook,
  sendInterrupted,
  sendSoon,
  sendWaitingInGroup,
} from "@/socket/outbox";
import {
  broadcastProfileUpdate,
  greetAllContacts,
  greetRestoredContacts,
  introduceTo,
} from "@/socket/profile/broadcast";
import { handleGroupMessage } from "@/socket/receiving/dispatch";
import { sendDueMessages } from "@/socket/scheduled/due";
import { makeEnvelope } from "@/socket/scheduled/envelope";
import { endSessions, withSessionLock } from "@/socket/sessions";
import { emptyFeeds, forgetChannels, loadChannels } from "@/store/channels";
import { channelRelay, notifyOfPosts, withdrawNotifications } from "@/store/channels/relay";
import { dropSession, holdBack, ownOrvelId, unhideContact, welcomeContact } from "@/store/contacts";
import { emptyGroups, useGroups } from "@/store/groups";
import * as announcements from "@/store/groups/announcements";
import { dropIdentity, useIdentity } from "@/store/identity";
import * as engine from "@/store/identity/engineHooks";
import { showHiddenChat } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { encryptForLater, sendDue } from "@/store/scheduledMessages/engineHooks";
import { useSecurityDiagnostics } from "@/store/securityDiagnostics";
import { renewTurnConfig } from "@/webrtc/turn";

/**
 * Every hook, with the function that answers it; the two never share a name. Whatever starts the app,
 * or a part of it in the background, loads this module first.
 */

// The interface
services.translate.register((key, options) => i18n.t(key, { ...options }));
services.translateOffScreen.register(tAsync);
services.userLocale.register(resolveActiveLocale);
services.showAlert.register(themedAlert);
drawOnWhite.register(drawOnSheet);

// Notifications
services.getActiveChatNotificationId.register(push.getActiveChatNotificationId);
services.syncAppBadge.register(push.syncAppBadge);
services.dismissNotificationsForChat.register(push.dismissNotificationsForChat);
services.dismissNotificationsFrom.register(push.withdrawNotificationsFrom);
services.dismissNotificationsOfGone.register(push.dismissNotificationsOfGone);
services.showIncomingNotifications.register(push.showIncomingNotifications);
// Turns the outcome into a value: true once post has completed, false when it rejects. The caller
// therefore needs no catch, but has to look at the result to notice a failure.
services.postLocalNotification.register((notification) =>
  post(notification).then(
    () => true,
    () => false,
  ),
);
services.isDisguiseActive.register(isDisguiseActive);
services.neutralContent.register(neutralContent);
// startApp calls this after each connect that the rule allows and at each return to the app with a
// published identity, so the owner has to bear being called again and again.
services.registerForPush.register(push.registerForPush);
services.clearNotifyShare.register(clearNotifyShare);
bindEndpoint.register(bindUnifiedPushEndpoint);
services.disableUnifiedPush.register(disableUnifiedPush);

// The engine
engine.goOnline.register(connect);
// The calls are ended while the connection still stands; the other way round, nothing about their
// end could go out over it.
engine.goOffline.register(() => {
  endAllCalls();
  disconnect();
});
// Unregistering waits for the calls to be ended, and is not reached if that rejects. The rejection
// goes on to whoever called the hook.
engine.withdrawPush.register(async () => {
  await endAllCallsAndTell();
  await unregisterPushForActiveIdentity();
});
engine.announceProfile.register(broadcastProfileUpdate);
preKeyRelay.register(relayForPreKeys);
greetContacts.register(greetAllContacts);
engine.greetRestored.register(greetRestoredContacts);
welcomeContact.register(introduceTo);
dropSession.register(endSessions);
// transmit encrypts and saves a session under this same function. Work that the contacts store
// passes to the hook thus takes the same lock as a sending to that peer, and a different function
// here would let the two overlap.
holdBack.register(withSessionLock);
resumeSending.register(sendInterrupted);
encryptForLater.register(makeEnvelope);
sendDue.register(sendDueMessages);

// Groups
announcements.announcementOf.register(announce);
announcements.sendAnnouncements.register(sendSoon);
announcements.forgetPictureSent.register(forgetGroupAvatarSent);
// The result is dropped, so whoever reports the group as gone goes on at once and can't tell when
// the reading has ended.
announcements.groupIsGone.register((groupId) => void readWaitingFor(groupId));
announcements.rekeyAfterRemoval.register(rekeyGroupAfterRemoval);
handleGroupMessage.register(receiveGroupMessage);
sendGroupHook.register(resendToGroup);
sendWaitingInGroup.register(sendOnceAnswered);
// The three steps run one after the other for a single member, and a step that rejects keeps the
// later ones from running. With since.leftIn set, only repeatLeaving and repeatToMember run;
// without it, returnToOwner comes between them, before any message is repeated.
repeatInGroups.register(async (identity, memberId, since, createdAt) => {
  await repeatLeaving(identity, memberId);
  if (!since.leftIn) await returnToOwner(identity, memberId);
  await repeatToMember(identity, memberId, since, createdAt);
});
engine.emptyGroups.register(emptyGroups);
// The store is looked up at each call, not at registration, so hydrate comes from the state of
// that moment.
engine.hydrateGroups.register(() => useGroups.getState().hydrate());

// Calls
services.attachCallHandlers.register(() => {
  // Without WebRTC the hook still has its owner, and calling it attaches nothing. Callers don't
  // have to ask for the capability themselves.
  if (!WEBRTC_AVAILABLE) return;
  attachCallHandlers();
  attachGroupCallHandlers();
});
services.endCalls.register(async () => {
  // Asked at the time of the call: with no call running, the hook completes without ending or
  // telling anything. withdrawPush above does without this question.
  if (isAnyCallRunning()) await endAllCallsAndTell();
});
services.endCallWith.register(endCallWith);
services.settleCall.register(settleCall);
services.joinGroupCall.register(wantGroupCall);
services.noteCalleeOffline.register(noteCalleeOffline);
services.dispatchSealedCallSignal.register(dispatchSealedCallSignal);
services.renewTurnConfig.register(renewTurnConfig);
services.getVoipTokenForUnregister.register(getVoipTokenForUnregister);
// Starting is not waited for, as its result is dropped; stopping, on the next line, hands its
// result back to the caller.
services.startCallWakeService.register(() => void startCallWakeService());
services.stopCallWakeService.register(stopCallWakeService);
services.syncCallWakeLabels.register(syncCallWakeLabels);

// Public channels
channelRelay.register(() => channelRequests);
notifyOfPosts.register(notifyOfChannelPosts);
withdrawNotifications.register(dismissChannelPosts);
engine.emptyChannelFeeds.register(emptyFeeds);
engine.hydrateChannels.register(loadChannels);
// The async wrapper makes a promise of it, so an error thrown by forgetChannels reaches the wipe
// as a rejection.
wipe.resetChannels.register(async () => forgetChannels());

// The stores
ownOrvelId.register(() => useIdentity.getState().identity?.orvelId ?? null);
showHiddenChat.register(unhideContact);
wipe.leaveProfile.register(dropIdentity);
// reset is taken from the store when the wipe asks for it, as with the diagnostics below.
wipe.resetPreferences.register(() => usePreferences.getState().reset());
wipe.resetSecurityDiagnostics.register(() => useSecurityDiagnostics.getState().reset());

// Below them
finishInterruptedWipeFirst.register(wipe.needFinishedWipe);
registerTorBeforeStart(applyStoredSettings);
