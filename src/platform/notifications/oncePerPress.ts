import type { NotificationPress, PressListener } from "./types";

/** `shownAt` tells a notification from a later one that has taken its place. */
export type ToldPress = NotificationPress & { shownAt: unknown };

/**
 * The system can tell of one press in several ways: by an event, as the start of a task, as what has
 * started the app. Each way tells of it once, in the order of the presses; what a second one tells is
 * no second press.
 */
export function oncePerPress(listener: PressListener): () => (press: ToldPress) => Promise<void> {
  const taken = new Map<string, Promise<void>[]>();
  return () => {
    const told = new Map<string, number>();
    return ({ data, shownAt, ...press }) => {
      const key = JSON.stringify([press, shownAt]);
      const nth = told.get(key) ?? 0;
      told.set(key, nth + 1);
      const runs = taken.get(key) ?? [];
      taken.set(key, runs);
      runs[nth] ??= listener({ ...press, data });
      return runs[nth];
    };
  };
}
