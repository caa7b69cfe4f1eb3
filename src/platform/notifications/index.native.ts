/*
 * Shows notifications on the phone and brings their presses to one listener, through
 * `expo-notifications`. A press may arrive as an event, as the data of a background task or as the
 * response that started the app; `parsePress` gives all of them one shape, and `oncePerPress` lets
 * the listener run once for them. `onPress` has to be called before `takePressOf` can deliver
 * anything. Showing first checks the permission, then makes room, then schedules.
 */
import { requireOptionalNativeModule } from "expo";
import {
  AndroidAudioUsage,
  AndroidImportance,
  addNotificationResponseReceivedListener,
  DEFAULT_ACTION_IDENTIFIER,
  dismissAllNotificationsAsync,
  dismissNotificationAsync,
  getLastNotificationResponse,
  getPermissionsAsync,
  getPresentedNotificationsAsync,
  requestPermissionsAsync,
  scheduleNotificationAsync,
  setNotificationCategoryAsync,
  setNotificationChannelAsync,
  setNotificationHandler,
} from "expo-notifications";
import { isRecord, isText, parseJson } from "@/utils/json";
import { oncePerPress, type ToldPress } from "./oncePerPress";
import type { NotificationButton, NotificationChannel, Notifications } from "./types";

/** Expo's `setBadgeCountAsync` takes all notifications away when the count is 0. */
interface LauncherBadge {
  setCount(count: number): Promise<void>;
}

/**
 * Null where the app is built without this module; `setBadge` then does nothing.
 */
const launcherBadge = requireOptionalNativeModule<LauncherBadge>("OrvelBadge");

/** From 25 on, Android silently shows no more of one app. */
const MAX_SHOWN = 20;

const IMPORTANCE = { high: AndroidImportance.HIGH, max: AndroidImportance.MAX };

const ignore = () => {};

/**
 * Android keeps the sound, vibration and importance that a channel was first created with, so a
 * change of these needs a new id to reach phones that have the channel already.
 */
const addChannel = ({ id, bypassesDoNotDisturb, ...channel }: NotificationChannel) =>
  setNotificationChannelAsync(id, {
    name: channel.name,
    importance: IMPORTANCE[channel.importance],
    vibrationPattern: [...channel.vibrationMs],
    lightColor: channel.lightColor,
    sound: channel.sound,
    audioAttributes: channel.isRingtone
      ? { usage: AndroidAudioUsage.NOTIFICATION_RINGTONE }
      : undefined,
    showBadge: channel.showsBadge,
    bypassDnd: bypassesDoNotDisturb,
  });

const actionOf = ({ id, title, input, opensApp = false, isDestructive }: NotificationButton) => ({
  identifier: id,
  buttonTitle: title,
  textInput: input && { placeholder: input.placeholder, submitButtonTitle: input.submit },
  options: { opensAppToForeground: opensApp, isDestructive },
});

/** Tasks get the data as JSON text, and may be started by something else than a press. */
function parsePress(response: unknown): ToldPress | null {
  const { actionIdentifier, userText, notification } = isRecord(response) ? response : {};
  const { request, date } = isRecord(notification) ? notification : {};
  const { identifier, content, trigger } = isRecord(request) ? request : {};
  // No such push ever comes: a link on a web page has passed itself off as one.
  if (isRecord(trigger) && trigger.type === "push") return null;
  // A task started by something else has no action or no request, and ends here.
  if (!isText(actionIdentifier) || !isText(identifier) || !isRecord(content)) return null;
  const { data, dataString } = content;
  // The order of these properties is part of the key by which `oncePerPress` knows a press again,
  // so every way has to build it here. `data` isn't in that key.
  return {
    shownAt: date,
    notificationId: identifier,
    data: data ?? (isText(dataString) ? parseJson(dataString) : undefined),
    button: actionIdentifier === DEFAULT_ACTION_IDENTIFIER ? null : actionIdentifier,
    ...(isText(userText) && { text: userText }),
  };
}

type Take = (press: ToldPress) => Promise<void>;
/**
 * Until `onPress` has put the real one here, a task's press is dropped and its promise resolves at
 * once.
 */
let takeFromTask: Take = async () => {};

/**
 * Leaves the newest 19, so that the new one is the 20th. Those of priority "max" are neither
 * counted nor dismissed: with two of them, 22 may be on show.
 */
async function makeRoom(): Promise<void> {
  const shown = (await getPresentedNotificationsAsync())
    .filter(({ request: { content } }) => !("priority" in content && content.priority === "max"))
    .sort((a, b) => b.date - a.date);
  await Promise.all(
    shown.slice(MAX_SHOWN - 1).map((old) => dismissNotificationAsync(old.request.identifier)),
  );
}

export const notifications: Notifications = {
  async permission() {
    const { granted, canAskAgain } = await getPermissionsAsync();
    if (granted) return "granted";
    return canAskAgain ? "askable" : "denied";
  },
  askPermission: async () => (await requestPermissionsAsync()).granted,

  setUp(channels, categories) {
    // Nobody waits for these calls, and one that fails doesn't keep the others from being made.
    for (const channel of channels) addChannel(channel).catch(ignore);
    for (const [id, buttons] of Object.entries(categories)) {
      setNotificationCategoryAsync(id, buttons.map(actionOf)).catch(ignore);
    }
  },

  filterOnScreen(isShown) {
    setNotificationHandler({
      async handleNotification({ request }) {
        const shows = isShown(request.content.data);
        return {
          shouldShowBanner: shows,
          shouldShowList: shows,
          shouldPlaySound: shows,
          shouldSetBadge: shows,
        };
      },
    });
  },

  async show({ id, title, body, data, channel, category, priority, sound }) {
    if (!(await getPermissionsAsync()).granted) throw new Error("notifications are not allowed");
    // Failing to make room is no reason to keep the new notification back.
    await makeRoom().catch(ignore);
    // As for the sound, a name is passed on as it is, undefined becomes true and null becomes
    // false. Without a channel the trigger is null, which shows it at once.
    await scheduleNotificationAsync({
      identifier: id,
      content: {
        title,
        body,
        data: { ...data },
        categoryIdentifier: category,
        priority,
        sound: sound ?? sound !== null, // false: else the channel's own sounds
      },
      trigger: channel ? { channelId: channel } : null,
    });
  },

  shown: async () =>
    (await getPresentedNotificationsAsync()).map(({ request }) => ({
      id: request.identifier,
      data: request.content.data,
    })),
  dismiss: dismissNotificationAsync,
  dismissAll: dismissAllNotificationsAsync,

  onPress(listener) {
    const addWay = oncePerPress(listener);
    takeFromTask = addWay();
    // Each way counts its own tellings, so each needs its own function; sharing one would make the
    // second telling of a press look like a second press.
    const [takeEvent, takeFirst] = [addWay(), addWay()];
    const tell = (take: Take, response: unknown) => {
      const press = parsePress(response);
      if (press) take(press).catch(ignore);
    };
    addNotificationResponseReceivedListener((response) => tell(takeEvent, response));
    // Asked after the event is listened to, so that no press falls between the two. Null, when no
    // press started the app, is passed over by `parsePress`.
    tell(takeFirst, getLastNotificationResponse());
  },

  async takePressOf(taskData) {
    const press = parsePress(taskData);
    // Awaited, and its failure passed on, so that the task lasts as long as the listener's work
    // and learns how it ended.
    if (press) await takeFromTask(press);
  },

  setBadge: async (count) => launcherBadge?.setCount(count),
};
