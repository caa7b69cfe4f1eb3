import { AppRegistry } from "react-native";
import { asSystemTask } from "../appState/androidTimers";
import type { HeadlessTasks } from "./types";

export const headlessTasks: HeadlessTasks = {
  register: (name, run) => AppRegistry.registerHeadlessTask(name, () => () => asSystemTask(run)),
};
