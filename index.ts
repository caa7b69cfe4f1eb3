import "@expo/metro-runtime";
import { registerRootComponent } from "expo";
import "./src/platform/randomSource";
// The system may start this process for a task alone. Then `App` is never drawn.
import "./src/notifications/channelSync";
import "./src/notifications/backgroundReconnect";
import "./src/notifications/dailySummaryWake";
import "./src/notifications/scheduledSender";
import { App } from "./src/App";
import { registerCallWakeTask } from "./src/calls/wakeTask";
import { registerMailboxWakeTask } from "./src/notifications/mailboxWake";

// Hot reload swaps screens. A new core can't take over from the one that runs, so the app starts anew.
if (__DEV__) {
  const core = /^src\/(?!App|components|screens|theme)/;
  Object.assign(globalThis, { __unstable_forceFullRefreshPatterns: [core] });
}

registerCallWakeTask();
registerMailboxWakeTask();
registerRootComponent(App);
