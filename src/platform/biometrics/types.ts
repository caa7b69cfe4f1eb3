export type BiometricKind = "face" | "fingerprint";

/** "fallback": the user wants to type the PIN, or gives up. */
export type BiometricOutcome = "ok" | "fallback" | "failed";

export interface Biometrics {
  /** What the user has set up; null when there is nothing to ask for. Fails when it can't be told. */
  enrolled(): Promise<BiometricKind | null>;
  /** The system's own page. `pinLabel` stands on the button that leads back to the PIN. */
  ask(message: string, pinLabel: string): Promise<BiometricOutcome>;
}
