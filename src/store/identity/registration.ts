import type { StoreApi } from "zustand";
import { ensureRegistered } from "@/api/registration";
import type { Identity } from "@/crypto/identity";
import { runForProfile } from "@/db/profileWork";
import { isTorAvailable, onTorStatus, torStatus } from "@/net/tor";
import { runAt } from "@/platform/time/timers";
import { showAlert, translate } from "@/runtime/services";
import { DAY_MS, MINUTE_MS } from "@/utils/durations";
import { ss } from "@/utils/secureStore";
import { isRelayPaused } from "../relayPause";
import { isDuress } from "../shownData";
import { markPublished } from "./profileItems";
import { type IdentityData, type IdentityState, PUBLISHED } from "./state";

/** Makes the active identity known to its home relay, and keeps trying where that can help. */

const COOLDOWN_ITEM = "orvel.reg.cooldown.v1";
/** However long a relay asks to wait. */
const MAX_COOLDOWN_MS = DAY_MS;
const TOR_NOT_READY = /no circuit established|bootstrap timed out|E_TOR_NOT_READY|Tor is not on/i;
const KEY_MISMATCH = /key mismatch/i;
/** The relay has another key for the identity: trying again can't help. */
export const isKeyMismatch = (error: string | null): boolean => KEY_MISMATCH.test(error ?? "");

/**
 * What the user gets to see of an attempt: only that the relay has another key for the identity, how
 * the attempt goes, or an alert as well when it fails.
 */
type Shown = "mismatch" | "state" | "alert";

const forgetCooldown = (): Promise<void> => ss.delete(COOLDOWN_ITEM);

/** One that would last longer comes from a clock that was put back since, and is over. */
function cooldownLeftMs(until: number): number {
  const leftMs = until - Date.now();
  return leftMs > 0 && leftMs <= MAX_COOLDOWN_MS ? leftMs : 0;
}

/** Null when no cooldown runs. */
export async function readCooldown(): Promise<number | null> {
  const text = await ss.get(COOLDOWN_ITEM).catch(() => null);
  if (text === null) return null;
  const until = Number(text);
  if (cooldownLeftMs(until) > 0) return until;
  void forgetCooldown().catch(() => {});
  return null;
}

export function createRegistration({
  getState,
  setState,
}: Pick<StoreApi<IdentityState>, "getState" | "setState">) {
  /** The Orvel ID that a relay login has proven registered last. */
  let provenId: string | null = null;
  let stopWaitingForTor: (() => void) | null = null;
  let forgetRetry = () => {};
  /** What they send may arrive until they end. */
  const underWay = new Set<Promise<unknown>>();

  const isCurrent = (identity: Identity, slot: string): boolean => {
    const current = getState();
    return (
      !isDuress() && current.identity?.orvelId === identity.orvelId && current.activeSlotId === slot
    );
  };

  async function runPublish(identity: Identity, slot: string, shown: Shown): Promise<void> {
    if (isDuress() || isRelayPaused()) return;
    const isSilent = shown === "mismatch";
    const show = (change: Partial<IdentityData>) => {
      if (isCurrent(identity, slot)) setState(change);
    };
    const waitMs = cooldownLeftMs(getState().publishCooldownUntilMs ?? 0);
    if (waitMs > 0) {
      if (isSilent) return;
      const publishError = "rate_limited";
      show({ publishStatus: "failed", publishError, publishRetryAfterMs: waitMs });
      return;
    }
    if (!isSilent) show({ publishStatus: "publishing", publishError: null });

    const attempt = runForProfile(slot, async (checkProfile) => {
      const answer = await ensureRegistered(identity);
      checkProfile();
      return answer;
    }).catch(() => null);
    underWay.add(attempt);
    const result = await attempt;
    underWay.delete(attempt);
    if (!result || isDuress()) return; // the profile's next hydrate starts over

    if (result.ok) {
      show({ ...PUBLISHED, publishCooldownUntilMs: null });
      await Promise.allSettled([forgetCooldown(), markPublished(slot)]);
      return;
    }
    const { error } = result;
    const retryAfterMs = result.retryAfterMs
      ? Math.min(result.retryAfterMs, MAX_COOLDOWN_MS)
      : null;
    if (retryAfterMs) await startCooldown(retryAfterMs);
    const isMismatch = isKeyMismatch(error);
    if (isSilent && !isMismatch) return;
    if (provenId === identity.orvelId && !isMismatch) {
      show(PUBLISHED);
      return;
    }
    show({
      publishStatus: "failed",
      publishError: error || "Unknown error",
      publishRetryAfterMs: retryAfterMs,
    });
    if (!isCurrent(identity, slot)) return;
    if (shown === "alert") showFailure(retryAfterMs);
    // A request that meets a Tor still on its way up may just end without an answer.
    const isTorOn = !TOR_NOT_READY.test(error) && (await torStatus()).state === "on";
    if (!isTorOn) retryPublishWhenTorReady(identity, slot);
  }

  function showFailure(retryAfterMs: number | null): void {
    const title = translate("onboarding.registrationFailedTitle");
    if (retryAfterMs) {
      const minutes = Math.max(1, Math.ceil(retryAfterMs / MINUTE_MS));
      showAlert(title, translate("home.registrationRateLimited", { minutes }));
      return;
    }
    showAlert(title, translate("onboarding.registrationFailed"), [
      { text: translate("common.cancel"), style: "cancel" },
      { text: translate("onboarding.retryBtn"), onPress: () => void retryPublish() },
    ]);
  }

  async function retryAutomatically(identity: Identity | null, slot: string): Promise<void> {
    if (!identity || !isCurrent(identity, slot) || getState().publishStatus !== "failed") return;
    await runPublish(identity, slot, "state");
  }

  async function startCooldown(retryAfterMs: number): Promise<void> {
    const until = Date.now() + retryAfterMs;
    setState({ publishCooldownUntilMs: until });
    retryAfterCooldown();
    await ss.set(COOLDOWN_ITEM, String(until)).catch(() => {});
  }

  /** To be called whenever the cooldown in the store is a new one. */
  function retryAfterCooldown(): void {
    forgetRetry();
    const until = getState().publishCooldownUntilMs;
    if (until === null) return;
    forgetRetry = runAt(until, () => {
      const { identity, activeSlotId } = getState();
      void retryAutomatically(identity, activeSlotId);
    });
  }

  /** One wait at a time, for the identity that failed last. */
  function retryPublishWhenTorReady(identity: Identity, slot: string): void {
    if (!isTorAvailable()) return;
    stopWaitingForTor?.();
    const stop = onTorStatus(({ state }) => {
      if (state !== "on") return;
      stop();
      stopWaitingForTor = null;
      void retryAutomatically(identity, slot);
    });
    stopWaitingForTor = stop;
  }

  /** `force`: the relay says that it doesn't know the identity. Nobody has asked for this one. */
  async function retryPublish(force = false, { isAutomatic = force } = {}): Promise<void> {
    const { identity, activeSlotId, publishStatus } = getState();
    if (!identity) return;
    if (force) provenId = null;
    if (publishStatus === "publishing" || (publishStatus === "published" && !force)) return;
    await runPublish(identity, activeSlotId, isAutomatic ? "state" : "alert");
  }

  /** The relay has accepted a login of this identity, so it knows it; maybe with a wrong key. */
  function markRegisteredBySocketAuth(orvelId: string): void {
    provenId = orvelId;
    const { identity, activeSlotId, publishStatus, publishError } = getState();
    if (isDuress() || identity?.orvelId !== orvelId) return;
    if (publishStatus === "failed" && isKeyMismatch(publishError)) return;
    if (publishStatus !== "published") setState(PUBLISHED);
    void markPublished(activeSlotId).catch(() => {});
  }

  const registrationsEnd = (): Promise<unknown> => Promise.all(underWay);

  return {
    registrationsEnd,
    runPublish,
    retryPublish,
    retryAfterCooldown,
    retryPublishWhenTorReady,
    markRegisteredBySocketAuth,
  };
}
