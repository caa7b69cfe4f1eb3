/*
 * Describes the notification channels and buttons, with names in the language of the `translate`
 * that is passed in. Notifications refer to both by id, so an id changed here must change where
 * notifications are built. The ringing channel's vibration has 15 rounds of 500 ms on, 200 off and
 * 500 on, with 1,800 ms between rounds and no wait before the first: 15 × 1,200 + 14 × 1,800 =
 * 43,200 ms.
 */
import type { NotificationCategories, NotificationChannel } from "@/platform/notifications/types";

const GREEN = "#5bf2b9";
const RED = "#ff6b6b";

/**
 * Notifications name their sound themselves as well, so these are shared with the code that shows
 * them. Android keeps the sound that a channel was created with: another file here doesn't change
 * a channel that a phone already has under the same id.
 */
export const MESSAGE_SOUND = "msg_received.mp3";
export const CALL_SOUND = "call_incoming.mp3";
export const RINGING_SOUND = "call_ringing.mp3";

/** As Android plays a sound, it vibrates once: for as long as a caller waits. */
const RINGING_MS = Array.from({ length: 15 }, (_, i) => [i && 1_800, 500, 200, 500]).flat();

type Translate = (key: string) => string;

/** The phone's settings name them. */
export const channelsIn = (translate: Translate): readonly NotificationChannel[] => [
  {
    id: "corvane-messages",
    name: translate("notif.channels.messages"),
    importance: "high",
    vibrationMs: [0, 250, 250, 250],
    lightColor: GREEN,
    sound: MESSAGE_SOUND,
    showsBadge: true,
  },
  {
    id: "corvane-ringing",
    name: translate("notif.channels.calls"),
    importance: "max",
    vibrationMs: RINGING_MS,
    lightColor: GREEN,
    sound: RINGING_SOUND,
    isRingtone: true,
    bypassesDoNotDisturb: true,
  },
  {
    id: "corvane-calls",
    name: translate("notif.channels.groupCalls"),
    importance: "max",
    vibrationMs: [0, 500, 200, 500],
    lightColor: GREEN,
    sound: CALL_SOUND,
    bypassesDoNotDisturb: true,
  },
  {
    id: "corvane-security",
    name: translate("notif.channels.security"),
    importance: "max",
    vibrationMs: [0, 100, 100, 100, 100, 100],
    lightColor: RED,
    sound: "default",
    bypassesDoNotDisturb: true,
  },
];

/** The buttons that notifications have, by kind. */
export const categoriesIn = (translate: Translate) =>
  ({
    "corvane-message": [
      {
        id: "REPLY",
        title: translate("notif.buttons.reply"),
        input: {
          placeholder: translate("notif.buttons.message"),
          submit: translate("notif.buttons.send"),
        },
      },
      { id: "MARK_READ", title: translate("notif.buttons.markRead") },
    ],
    "corvane-call": [
      { id: "ACCEPT_CALL", title: translate("notif.buttons.accept"), opensApp: true },
      { id: "DECLINE_CALL", title: translate("notif.buttons.decline"), isDestructive: true },
    ],
    "corvane-groupcall": [
      { id: "JOIN_GROUPCALL", title: translate("notif.buttons.join"), opensApp: true },
      { id: "DISMISS_GROUPCALL", title: translate("notif.buttons.dismiss"), isDestructive: true },
    ],
  }) as const satisfies NotificationCategories;

/**
 * Taken from the function's result, so a new button joins `ButtonId` by itself. This needs the `as
 * const` above, without which each id would be a mere string.
 */
type Categories = ReturnType<typeof categoriesIn>;
export type ButtonId = Categories[keyof Categories][number]["id"];
