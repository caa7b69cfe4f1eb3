/*
 * Fetches a peer's prekeys from the home relay, or from the peer's own when that is a foreign one,
 * and checks their shape. Both ways translate their failures into one set of error messages, and
 * the message for missing prekeys is the one that the loop in `fetchBundle` tries again.
 * Signatures are not checked here.
 */
import type { PreKeyBundle, PublicPreKey, SignedPublicPreKey } from "@/crypto/x3dh";
import { guardProfile } from "@/db/local";
import { foreignRelayHttp } from "@/net/foreignRelays";
import { isForeign, resolveRelay } from "@/net/homeRelay";
import { pause } from "@/platform/time/pause";
import type { Contact } from "@/types/contact";
import type { RelayRef } from "@/types/wire";
import { isRecord, isText, parseJson } from "@/utils/json";
import { requestRelay } from "../relaySocket";

/** What a relay hands out for someone who may be offline. Nothing vouches for it yet. */

const PREKEY_FETCH_ATTEMPTS = 3;
const PREKEY_FETCH_RETRY_MS = 2000;
/**
 * Compared by its exact text in `fetchBundle`: with a detail appended, as the other failure gets,
 * it would no longer be tried again.
 */
const NOT_AVAILABLE = "no_prekeys";
const FAILED = "prekeys_fetch_failed";

/** The identity key of a contact is the stored one, whatever the relay says. */
export type FetchedBundle = Omit<PreKeyBundle, "identityKeyB64">;

/**
 * Key ids such as 1.5, "7" or 2 ** 53 are refused. The key's text is not decoded here.
 */
const isPreKey = (value: unknown): value is PublicPreKey =>
  isRecord(value) && Number.isSafeInteger(value.keyId) && isText(value.publicKeyB64);

const isSignedPreKey = (value: unknown): value is SignedPublicPreKey =>
  isPreKey(value) && "signatureB64" in value && isText(value.signatureB64);

function parseBundle(value: unknown): FetchedBundle {
  if (!isRecord(value) || !isSignedPreKey(value.signedPreKey))
    throw new Error(`${FAILED}:malformed`);
  const { signedPreKey, oneTimePreKey, pqSignedPreKey, signingPublicKeyB64 } = value;
  const isMissingOr = (one: unknown, check: (value: unknown) => boolean) =>
    one == null || check(one);
  // An optional prekey may be absent or null, but one that is there and malformed fails the whole
  // bundle rather than passing for absent.
  if (!isMissingOr(oneTimePreKey, isPreKey) || !isMissingOr(pqSignedPreKey, isSignedPreKey)) {
    throw new Error(`${FAILED}:malformed`);
  }
  // Built field by field, so that nothing else the relay sent gets through. A signing key that
  // isn't text is left out without an error, and `signingKeyOf` then looks elsewhere.
  return {
    signedPreKey,
    ...(isPreKey(oneTimePreKey) && { oneTimePreKey }),
    ...(isSignedPreKey(pqSignedPreKey) && { pqSignedPreKey }),
    ...(isText(signingPublicKeyB64) && { signingPublicKeyB64 }),
  };
}

async function fetchFromHome(orvelId: string): Promise<unknown> {
  // Covers a request that fails altogether; a refusal by the relay arrives as an answer and is
  // told apart below.
  const answer = await requestRelay("prekeys:fetch", { orvelId }).catch(() => {
    throw new Error(FAILED);
  });
  if (answer.ok) return answer.bundle;
  throw new Error(answer.error === "not_found" ? NOT_AVAILABLE : (answer.error ?? FAILED));
}

async function fetchFromForeign(relay: RelayRef, orvelId: string): Promise<unknown> {
  const answer = await foreignRelayHttp(relay, `/prekeys/bundle/${encodeURIComponent(orvelId)}`);
  if (!answer) throw new Error("foreign_relay_unreachable");
  if (answer.status === 404) throw new Error(NOT_AVAILABLE);
  if (answer.status !== 200) throw new Error(`${FAILED}:${answer.status}`);
  const body = parseJson(answer.body);
  if (body === undefined) throw new Error(`${FAILED}:malformed`);
  // A 200 without a bundle is treated like a 404, so it is tried again.
  if (!isRecord(body) || !body.bundle) throw new Error(NOT_AVAILABLE);
  return body.bundle;
}

/** A peer who has just registered may not have published its prekeys yet: that is waited for. */
export async function fetchBundle(
  orvelId: string,
  contact: Contact | null,
): Promise<FetchedBundle> {
  const checkProfile = guardProfile();
  const foreign = contact && isForeign(contact) ? resolveRelay(contact) : null;
  // Ends only by a return or a throw. When prekeys stay missing, attempts 1 and 2 are each
  // followed by 2 seconds of waiting and attempt 3 throws, so the pauses add up to 4 seconds. Any
  // other failure is thrown at once.
  for (let attempt = 1; ; attempt++) {
    try {
      return parseBundle(
        await (foreign ? fetchFromForeign(foreign, orvelId) : fetchFromHome(orvelId)),
      );
    } catch (error) {
      const mayCome = error instanceof Error && error.message === NOT_AVAILABLE;
      if (!mayCome || attempt === PREKEY_FETCH_ATTEMPTS) throw error;
      await pause(PREKEY_FETCH_RETRY_MS);
      // The profile may have changed during the pause; the next request would then go out for the
      // wrong one.
      checkProfile();
    }
  }
}
