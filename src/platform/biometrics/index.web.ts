import type { BiometricKind, BiometricOutcome, Biometrics } from "./types";

interface StandIn {
  kind: BiometricKind | null;
  outcome: BiometricOutcome;
}

let standIn: StandIn = { kind: null, outcome: "failed" };

/** For tests: a browser has no biometrics of its own. */
export function setBiometrics(next: StandIn): void {
  standIn = next;
}

export const biometrics: Biometrics = {
  enrolled: async () => standIn.kind,
  ask: async () => standIn.outcome,
};
