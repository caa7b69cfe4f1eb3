import { asSystemTask } from "../appState/androidTimers";
import type { HeadlessTasks } from "./types";

const tasks = new Map<string, () => Promise<void>>();

export const headlessTasks: HeadlessTasks = { register: (name, run) => void tasks.set(name, run) };

/** For tests: as the phone's service does. */
export async function startHeadlessTask(name: string): Promise<void> {
  const run = tasks.get(name);
  if (run) await asSystemTask(run);
}
