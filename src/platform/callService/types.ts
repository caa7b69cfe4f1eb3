/**
 * The phone's `OrvelCallService`: a foreground service of the types microphone and phone call, which
 * keeps a call alive while the app is in the background. It starts the headless task "OrvelCallWake" as
 * `OrvelWakeService` does, which may be switched off: without a task Android stops the timers of an app
 * that isn't on screen.
 */
export interface OrvelCallServiceModule {
  start(title: string, text: string): Promise<unknown>;
  stop(): Promise<unknown>;
}
