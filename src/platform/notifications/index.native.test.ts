/*
 * Checks how presses reach the app's listener and how room is made for a new notification. Expo is
 * replaced by `expo`, whose `onResponse` plays the system's event, while
 * `getLastNotificationResponse` plays the press that started the app. Each test loads the module
 * afresh through `start`, since it remembers the presses it has taken.
 */
import { beforeEach, expect, test, vi } from "vitest";

/** Android's side of `expo-notifications`. */
const expo = {
  AndroidImportance: { HIGH: 6, MAX: 7 },
  DEFAULT_ACTION_IDENTIFIER: "default",
  onResponse: (_response: unknown): void => {},
  addNotificationResponseReceivedListener: (listener: (response: unknown) => void) => {
    expo.onResponse = listener;
  },
  getLastNotificationResponse: vi.fn<() => unknown>(() => null),
  getPermissionsAsync: async () => ({ granted: true }),
  getPresentedNotificationsAsync: vi.fn(async (): Promise<unknown[]> => []),
  dismissNotificationAsync: vi.fn(async () => {}),
  scheduleNotificationAsync: vi.fn(async () => "id"),
};

async function start() {
  // Without this the import below would give the module of the test before, with its listener.
  vi.resetModules();
  vi.doMock("expo", () => ({ requireOptionalNativeModule: () => null }));
  // The nulls have to be there: `dismissAll` is read while the module loads, and vitest throws for
  // an export that a mock lacks.
  vi.doMock("expo-notifications", () => ({
    ...expo,
    dismissAllNotificationsAsync: null,
    requestPermissionsAsync: null,
    setNotificationCategoryAsync: null,
    setNotificationChannelAsync: null,
    setNotificationHandler: null,
  }));
  return (await import("./index.native")).notifications;
}

/** As a task gets it; the event has the data themselves. */
const response = (userText: string, date = 1) => ({
  actionIdentifier: "REPLY",
  userText,
  notification: {
    date,
    request: { identifier: "n1", content: { dataString: '{"isGroup":false}' } },
  },
});

// This clears the recorded calls but keeps return values, so a test that presses sets its own last
// response.
beforeEach(() => vi.clearAllMocks());

test("a press that the phone tells of in three ways is taken once", async () => {
  const notifications = await start();
  expo.getLastNotificationResponse.mockReturnValue(response("Yes"));
  const take = vi.fn(async () => {});
  notifications.onPress(take);
  expo.onResponse(response("Yes"));
  await notifications.takePressOf(response("Yes"));
  // Data of something else than a press has no action, so it is passed over without an error.
  await notifications.takePressOf({ data: { kind: "wakeup" } });
  expect(take).toHaveBeenCalledExactlyOnceWith({
    notificationId: "n1",
    data: { isGroup: false },
    button: "REPLY",
    text: "Yes",
  });

  // The task tells of the same press for the second time, so it counts as a new one; the event's
  // second telling then joins it, which makes two calls and not three.
  await notifications.takePressOf(response("Yes")); // it had failed, and is tried again
  expo.onResponse(response("Yes"));
  expect(take).toHaveBeenCalledTimes(2);
});

test("a notification that has taken the place of one that started the app can be pressed, too", async () => {
  const notifications = await start();
  expo.getLastNotificationResponse.mockReturnValue(response("Yes"));
  const take = vi.fn(async () => {});
  notifications.onPress(take);
  // Everything but the date is equal, and the date alone makes it another press.
  expo.onResponse(response("Yes", 2));
  expect(take).toHaveBeenCalledTimes(2);
});

test("a link that Android takes for a pressed push does nothing", async () => {
  const notifications = await start();
  // As `expo-notifications` makes it from the extras of any intent with a "google.message_id".
  const data = { type: "group_call_channel", groupId: "group_1" };
  const request = { identifier: "1", trigger: { type: "push" }, content: { data } };
  const link = { actionIdentifier: "default", notification: { request } };
  expo.getLastNotificationResponse.mockReturnValue(link);
  const take = vi.fn(async () => {});
  notifications.onPress(take);
  expo.onResponse(link);
  // All three ways have to refuse it, as they share the same parsing.
  await notifications.takePressOf(link);
  expect(take).not.toHaveBeenCalled();
});

test("the oldest notifications make room before Android shows no new ones", async () => {
  const notifications = await start();
  const shown = Array.from({ length: 20 }, (_, n) => ({
    date: n,
    request: { identifier: `n${n}`, content: n === 0 ? { priority: "max" } : {} },
  }));
  // Without the "max" one, 20 are left, `n5` twice among them. The newest 19 stay, and the last by
  // date, `n1`, goes.
  expo.getPresentedNotificationsAsync.mockResolvedValue([...shown, { ...shown[5], date: 99 }]);
  await notifications.show({ title: "New", body: "", channel: "corvane-messages" });
  expect(expo.dismissNotificationAsync.mock.calls).toEqual([["n1"]]);
  expect(expo.scheduleNotificationAsync).toHaveBeenCalledOnce();
});
