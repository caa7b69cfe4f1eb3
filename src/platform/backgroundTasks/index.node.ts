/*
 * Keeps the defined tasks in a map, from which `startTask` runs them as system work, so that
 * timers count as running meanwhile.
 */
import { asSystemTask } from "../appState/androidTimers";
import type { BackgroundTasks, TaskStart } from "./types";

const tasks = new Map<string, (start: TaskStart) => Promise<void>>();

/** For tests: as the system does. */
export async function startTask(name: string, data: unknown): Promise<void> {
  const run = tasks.get(name);
  // An unknown name does nothing; a failure of the work reaches the caller.
  if (run) await asSystemTask(() => run({ data, error: null }));
}

export const backgroundTasks: BackgroundTasks = {
  define(name, run) {
    if (!tasks.has(name)) tasks.set(name, run);
  },
  runOnNotifications: async () => {},
  repeat: async () => {},
};
