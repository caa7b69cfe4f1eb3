/*
 * Starts two background tasks in the built app and records which of them it reports as finished.
 */
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { until } from "../phones/until";
import { startOnline } from "./started";

const SOON_MS = 100;

test("Android runs the app's timers until the work that it has begun in the background is done", async () => {
  const { modules, startHeadlessTask } = await startOnline();
  const ended: number[] = [];
  // Replaced before the tasks start, so no report is missed.
  Object.assign(modules.HeadlessJsTaskSupport ?? {}, {
    notifyTaskFinished: (id: number) => ended.push(id),
  });
  startHeadlessTask(1, "expo-task-manager"); // its native half ends it
  startHeadlessTask(2, "OrvelCallWake"); // there is nobody yet who could be called
  await until(() => ended.includes(2));
  // Gives a wrong report for task 1 time to arrive.
  await pause(SOON_MS);
  expect(ended).toEqual([2]);
});
