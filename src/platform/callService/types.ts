/**
 * The phone's `OrvelCallService`: a foreground service of the types microphone and phone call, which
 * keeps a call alive while the app is in the background. As long as it runs, a headless task runs too:
 * without one Android stops the timers of an app that isn't on screen.
 */
export interface OrvelCallServiceModule {
  start(title: string, text: string): Promise<unknown>;
  stop(): Promise<unknown>;
}
