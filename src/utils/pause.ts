import { interruptible } from "./interruption";

/** Without a time, the others that wait for the application's thread come first. */
export const pause = (ms = 0): Promise<void> =>
  interruptible(() => new Promise((resolve) => setTimeout(resolve, ms)));

/** Begins something after a while, unless everything is deleted before. */
export const later = (ms: number, begin: () => void): void => void pause(ms).then(begin, () => {});
