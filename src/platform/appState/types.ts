export type AppStateStatus = "active" | "inactive" | "background";

export interface AppStateService {
  current(): AppStateStatus;
  /** Returns the function that stops listening. */
  onChange(listener: (status: AppStateStatus) => void): () => void;
}
