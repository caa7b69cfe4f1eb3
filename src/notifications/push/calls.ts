import { tAsync } from "@/i18n";
import { notifications } from "@/platform/notifications";
import { later, pause } from "@/platform/time/pause";
import { giveUpAfter } from "@/platform/time/timers";
import { isConnected } from "@/socket/relaySocket";
import { CALL_STALE_MS, isFresh, useActiveCalls } from "@/store/activeCalls";
import { useCall } from "@/store/call";
import { usePreferences } from "@/store/preferences";
import { isDisguiseActive, neutralContent } from "../disguise";
import { isChatMutedNow } from "../muteRules";
import { CALL_SOUND, RINGING_SOUND } from "./channels";
import type { NotificationData } from "./data";
import { dismissWhere } from "./dismissal";
import { isPersonMuted } from "./messages";
import { isOfActiveProfile, notify, SHOWN_LATE_MS } from "./notify";
import { getActiveChatNotificationId } from "./openChat";

/** An invite that comes late, or again, must not ring for a call that has been dealt with. */
const SUPPRESSED_MS = 90_000;

/** Until when, epoch ms, by call. */
const suppressed = new Map<string, number>();

const isSuppressed = (callId: string): boolean => (suppressed.get(callId) ?? 0) > Date.now();

function suppress(callId: string): void {
  if (isSuppressed(callId)) return;
  for (const id of suppressed.keys()) if (!isSuppressed(id)) suppressed.delete(id);
  suppressed.set(callId, Date.now() + SUPPRESSED_MS);
}

const incomingCallId = (callId: string): string => `incoming-call-${callId}`;
const groupCallId = (groupId: string): string => `group-call-${groupId}`;

/** It rings by itself. `isWanted`: the call's own page can't be seen, and doesn't ring. */
export const showIncomingCallNotification = (
  callerId: string,
  callerName: string,
  isVideo: boolean,
  callId: string,
  isWanted = () => true,
): Promise<void> => {
  const isUnwanted = () => !isWanted() || isSuppressed(callId);
  const hideIfUnwanted = () => {
    if (isUnwanted()) void hideIncomingCallNotification(callId);
  };
  return notify(
    async () => {
      if (isUnwanted()) return null;
      const content = isDisguiseActive()
        ? await neutralContent("call")
        : {
            title: `Corvane · ${isVideo ? "📹" : "📞"} ${callerName}`,
            body: await tAsync(isVideo ? "notif.incomingVideoCall" : "notif.incomingVoiceCall"),
          };
      if (isUnwanted()) return null; // ended, or seen, meanwhile
      const data: NotificationData = { fromOrvelId: callerId, type: "call", isVideo, callId };
      return {
        ...content,
        id: incomingCallId(callId),
        data,
        channel: "corvane-ringing",
        category: "corvane-call",
        priority: "max",
        sound: RINGING_SOUND,
      };
    },
    () => later(SHOWN_LATE_MS, hideIfUnwanted),
  );
};

export async function dismissIncomingCallNotification(callId: string): Promise<void> {
  suppress(callId);
  await hideIncomingCallNotification(callId);
}

/** While its page rings. The user may leave that, and needs the notification again. */
export async function hideIncomingCallNotification(callId: string): Promise<void> {
  await notifications.dismiss(incomingCallId(callId)).catch(() => {});
  await dismissWhere(({ kind }) => kind === "call_wakeup");
}

/** A group's call may go on unheard while the app sleeps or is closed. */
const isOver = ({ type, callId }: NotificationData): boolean =>
  type === "call" && callId !== useCall.getState().callId;

/** Also of calls that rang when the process ended: they know of no end. Never fails. */
export const dismissCallsThatAreOver = (): Promise<void> => dismissWhere(isOver);

const isRunning = (groupId: string): boolean => groupId in useActiveCalls.getState().calls;

/** It has ended, or this phone has joined it; unless it is heard of again. */
async function dismissGroupCall(groupId: string): Promise<void> {
  await pause();
  if (!isRunning(groupId)) await notifications.dismiss(groupCallId(groupId)).catch(() => {});
}

const dismissGroupCalls = (isOver: (call: NotificationData) => boolean): Promise<void> =>
  dismissWhere(
    (call) => call.type === "group_call_channel" && isOfActiveProfile(call) && isOver(call),
  );

/** Of a call that this process knows only by its end. */
export const dismissGroupCallNotification = (groupId: string, callId: string): Promise<void> =>
  dismissGroupCalls((call) => call.groupId === groupId && call.callId === callId);

let stopListening = () => {};

/** A call that has ended unheard: nobody announces it any more. To be called with each connection. */
export function dismissSilentGroupCalls(): void {
  stopListening();
  stopListening = giveUpAfter(CALL_STALE_MS, () => {
    // Without a connection nothing says that it is over.
    if (isConnected()) void dismissGroupCalls(({ groupId }) => !isRunning(groupId ?? ""));
  });
}

useActiveCalls.subscribe(({ calls }, before) => {
  for (const call of Object.values(before.calls)) {
    if (call.groupId in calls) continue;
    if (isFresh(call, Date.now())) void dismissGroupCall(call.groupId);
    else dismissSilentGroupCalls(); // this phone may have slept
  }
});

const titleWith = (name: string): string =>
  usePreferences.getState().notifPreview ? `Corvane · ${name}` : "Corvane";

export const showMissedCallNotification = (
  callerId: string,
  callerName: string,
  callId: string,
): Promise<void> =>
  notify(async () => {
    if (!usePreferences.getState().notifMaster || (await isPersonMuted(callerId))) return null;
    const content = isDisguiseActive()
      ? await neutralContent("missedCall")
      : { title: titleWith(callerName), body: await tAsync("notif.missedCall") };
    const data: NotificationData = { fromOrvelId: callerId, type: "missed_call", callId };
    return {
      ...content,
      id: `missed-call-${callerId}`, // whoever rings often pushes no others away
      data,
      channel: "corvane-messages",
      priority: "default",
    };
  });

export const showGroupCallChannelNotification = (
  groupId: string,
  groupName: string,
  callId: string,
  noteShown?: () => void,
): Promise<void> =>
  notify(async () => {
    const preferences = usePreferences.getState();
    const isMuted = isChatMutedNow(preferences, groupId, Date.now());
    if (getActiveChatNotificationId() === groupId || !preferences.notifMaster || isMuted) {
      return null;
    }
    const content = isDisguiseActive()
      ? await neutralContent("call")
      : { title: titleWith(groupName), body: await tAsync("notif.groupVoiceActive") };
    const data: NotificationData = { type: "group_call_channel", groupId, callId, isGroup: true };
    return {
      ...content,
      id: groupCallId(groupId),
      data,
      channel: "corvane-calls",
      category: "corvane-groupcall",
      priority: "high",
      sound: preferences.notifSound ? CALL_SOUND : null,
    };
  }, noteShown);
