import { AppRegistry } from "react-native";
import type { HeadlessTasks } from "./types";

export const headlessTasks: HeadlessTasks = {
  register: (name, run) => AppRegistry.registerHeadlessTask(name, () => run),
};
