import type { HeadlessTasks } from "./types";

const tasks = new Map<string, () => Promise<void>>();

export const headlessTasks: HeadlessTasks = { register: (name, run) => void tasks.set(name, run) };

/** For tests: as the phone's service does. */
export const startHeadlessTask = async (name: string): Promise<void> => tasks.get(name)?.();
