import type { AfterOthers } from "./types";

const { port1, port2 } = new MessageChannel();
const waiting: (() => void)[] = [];
port1.onmessage = () => waiting.shift()?.();

/** Browsers hold back the timers of a hidden page, but not its messages. */
export const afterOthers: AfterOthers = (run) => {
  waiting.push(run);
  port2.postMessage(null);
};
