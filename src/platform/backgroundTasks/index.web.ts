import type { BackgroundTasks } from "./types";

/** A closed page does nothing. */
export const backgroundTasks: BackgroundTasks = {
  define() {},
  runOnNotifications: async () => {},
  repeat: async () => {},
};
