import * as BackgroundTask from "expo-background-task";
import { registerTaskAsync } from "expo-notifications";
import { defineTask, isTaskDefined } from "expo-task-manager";
import type { BackgroundTasks, TaskStart } from "./types";

const MINUTE_MS = 60_000;

export const backgroundTasks: BackgroundTasks = {
  define(name, run) {
    if (isTaskDefined(name)) return;
    defineTask(name, ({ data, error }: TaskStart) =>
      run({ data, error }).then(
        () => BackgroundTask.BackgroundTaskResult.Success,
        () => BackgroundTask.BackgroundTaskResult.Failed,
      ),
    );
  },
  async runOnNotifications(name) {
    await registerTaskAsync(name);
  },
  repeat: (name, intervalMs) =>
    BackgroundTask.registerTaskAsync(name, { minimumInterval: intervalMs / MINUTE_MS }),
};
