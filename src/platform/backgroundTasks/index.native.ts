import * as BackgroundTask from "expo-background-task";
import { registerTaskAsync } from "expo-notifications";
import { defineTask, isTaskDefined } from "expo-task-manager";
import { AppRegistry } from "react-native";
import { asSystemTask } from "../appState/androidTimers";
import type { BackgroundTasks, TaskStart } from "./types";

/** All tasks have the same: Expo takes that of the one that was registered last for every one. */
const INTERVAL_MIN = 15;

let keepsTimers = false;

/**
 * While the package works, its native half runs this task, so that Android runs the app's timers, and
 * ends it after the work. The package's own script would end it at once, and every pause would hang.
 */
function keepTimers(): void {
  if (keepsTimers) return;
  keepsTimers = true;
  AppRegistry.registerHeadlessTask("expo-task-manager", () => () => new Promise(() => {}));
}

export const backgroundTasks: BackgroundTasks = {
  define(name, run) {
    if (isTaskDefined(name)) return;
    keepTimers(); // after the package, which has loaded by now: the last one counts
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
