/*
 * Checks when the app asks for the permission to notify, and that background work is registered
 * only after it is given. `registration.ts` remembers in module variables whether it has asked and
 * registered, so the order of calls within a test matters.
 */
import { expect, test, vi } from "vitest";
import { backgroundTasks } from "@/platform/backgroundTasks";
import { notifications } from "@/platform/notifications";
import { allowNotifications } from "@/platform/notifications/index.node";
import { isPicking } from "@/platform/pickers/picking";
import { registerForPush, requestNotificationPermission } from "./registration";

test("once the user allows notifications, the system is told what to start for them", async () => {
  const register = vi.spyOn(backgroundTasks, "runOnNotifications");
  allowNotifications(false);
  await registerForPush();
  expect(register).not.toHaveBeenCalled();
  allowNotifications(true);
  // Two calls at once share one registration, and the third finds it done: three calls, one
  // `register`.
  await Promise.all([registerForPush(), registerForPush()]);
  await registerForPush();
  expect(register).toHaveBeenCalledExactlyOnceWith("orvel.bg-notification");
});

test("the app asks by itself once, and not in the decoy", async () => {
  // Loads the module afresh, as the first test has left it registered and it would never come to
  // the question.
  vi.resetModules();
  const { notifications } = await import("@/platform/notifications");
  const { usePreferences } = await import("@/store/preferences");
  const { registerForPush } = await import("./registration");
  vi.spyOn(notifications, "permission").mockResolvedValue("askable");
  const ask = vi.spyOn(notifications, "askPermission").mockResolvedValue(false);
  usePreferences.setState({ duressActive: true });
  // In the decoy it returns before the question, which therefore isn't used up: the next call can
  // still ask.
  await registerForPush();
  expect(ask).not.toHaveBeenCalled();
  usePreferences.setState({ duressActive: false });
  await registerForPush();
  await registerForPush();
  expect(ask).toHaveBeenCalledOnce();
});

test("the system's question is no reason to lock the app", async () => {
  vi.spyOn(notifications, "permission").mockResolvedValue("askable");
  // Gives `isPicking()` as the user's answer, so `true` below shows that the question was asked
  // under the picking guard.
  vi.spyOn(notifications, "askPermission").mockImplementation(async () => isPicking());
  expect(await requestNotificationPermission()).toBe(true);
});
