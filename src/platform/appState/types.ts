export type AppStateStatus = "active" | "inactive" | "background";

export interface AppStateService {
  current(): AppStateStatus;
  /** Returns the function that stops listening. */
  onChange(listener: (status: AppStateStatus) => void): () => void;
  /** Whether timers run at present: on screen they do, and while the system has given the app work. */
  hasTimers(): boolean;
  /** Called whenever `hasTimers` may have changed. Returns the function that stops listening. */
  onTimersChange(listener: () => void): () => void;
}
