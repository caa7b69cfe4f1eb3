export type AppStateStatus = "active" | "inactive" | "background";

export interface AppStateService {
  current(): AppStateStatus;
  /** Whether timers run at present. */
  hasTimers(): boolean;
  /** Returns the function that stops listening. */
  onChange(listener: (status: AppStateStatus) => void): () => void;
}
