import { useEffect, useState } from "react";
import { biometrics } from "@/platform/biometrics";
import type { BiometricKind } from "@/platform/biometrics/types";

/** What the phone can recognise its user by; null also where that can't be told. */
export function useBiometricKind(): BiometricKind | null {
  const [kind, setKind] = useState<BiometricKind | null>(null);
  useEffect(() => {
    biometrics.enrolled().then(setKind, () => {});
  }, []);
  return kind;
}
