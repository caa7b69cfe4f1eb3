import * as BackgroundTask from "expo-background-task";
import { registerTaskAsync } from "expo-notifications";
import { defineTask, isTaskDefined } from "expo-task-manager";
import { asSystemTask } from "../appState/androidTimers";
import type { BackgroundTasks, TaskStart } from "./types";

/** All tasks have the same: Expo takes that of the one that was registered last for every one. */
const INTERVAL_MIN = 15;

export const backgroundTasks: BackgroundTasks = {
  define(name, run) {
    if (isTaskDefined(name)) return;
    defineTask(name, ({ data, error }: TaskStart) =>
      asSystemTask(() => run({ data, error })).then(
        () => BackgroundTask.BackgroundTaskResult.Success,
        () => BackgroundTask.BackgroundTaskResult.Failed,
      ),
    );
  },
  async runOnNotifications(name) {
    await registerTaskAsync(name);
  },
  repeat: (name) => BackgroundTask.registerTaskAsync(name, { minimumInterval: INTERVAL_MIN }),
};
