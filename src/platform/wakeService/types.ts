/**
 * The phone's `OrvelWakeService`: a foreground service with a permanent notification, which keeps
 * the process and its connection to the relay alive between calls.
 *
 * As soon as it runs it starts the headless task "OrvelCallWake", also while the app is on screen
 * (`isAllowedInForeground`) and without a time limit: Android runs no JavaScript timer in the
 * background unless such a task does. It starts it with `HeadlessJsTaskContext`, on the main thread.
 * A `HeadlessJsTaskService` would hold a wake lock until the task ends, which it never does.
 */
export interface OrvelWakeServiceModule {
  /** Of the notification, also while it is shown. */
  setLabels(title: string, text: string): Promise<unknown>;
  start(): Promise<unknown>;
  stop(): Promise<unknown>;
}
