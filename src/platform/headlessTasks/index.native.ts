import { AppRegistry } from "react-native";
import { asSystemTask } from "../appState/androidTimers";
import type { HeadlessTasks } from "./types";

const ignore = () => {};

export const headlessTasks: HeadlessTasks = {
  // React Native never ends one that fails: the phone would stay awake for it.
  register: (name, run) =>
    AppRegistry.registerHeadlessTask(name, () => () => asSystemTask(run).catch(ignore)),
};
