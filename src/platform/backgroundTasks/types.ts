export interface TaskStart {
  /** From whoever has started it. */
  data: unknown;
  /** What the system reports in its place. */
  error: unknown;
}

/** Work that the system can also start while the app is closed, in a process of its own. */
export interface BackgroundTasks {
  /** To be called as the app's modules load. A name that is taken keeps its work. */
  define(name: string, run: (start: TaskStart) => Promise<void>): void;
  /** From now on a press on a notification's button, or a notification from outside, starts it. */
  runOnNotifications(name: string): Promise<void>;
  /** Every quarter of an hour at most, also after the app was closed or the phone was started anew. */
  repeat(name: string): Promise<void>;
}
