import { useRef } from "react";
import { useTranslation } from "react-i18next";
import { useIdentity } from "@/store/identity";
import { isKeyMismatch } from "@/store/identity/registration";
import { MINUTE_MS } from "@/utils/durations";

/** Why the relay doesn't know the identity, in words; null unless a registration has failed. */
export function useRegistrationFailure(): string | null {
  const { t: translate } = useTranslation();
  const hasFailed = useIdentity((s) => s.publishStatus === "failed");
  const retryAfterMs = useIdentity((s) => s.publishRetryAfterMs);
  const isMismatch = useIdentity((s) => isKeyMismatch(s.publishError));
  if (!hasFailed) return null;
  if (retryAfterMs !== null) {
    const minutes = Math.max(1, Math.ceil(retryAfterMs / MINUTE_MS));
    return translate("home.registrationRateLimited", { minutes });
  }
  return translate(isMismatch ? "onboarding.registrationRefused" : "onboarding.registrationHint");
}

/** For a screen reader, which would hear it anew with every attempt: the same until another reason comes. */
export function useFailureToTell(): string {
  const { t: translate } = useTranslation();
  const reason = useRegistrationFailure();
  const last = useRef("");
  if (reason) last.current = `${translate("home.registrationFailed")}. ${reason}`;
  return last.current;
}
