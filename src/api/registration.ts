/*
 * Uploads an identity and then its prekeys to a relay, and reads the record back.
 * `ensureRegistered` solves the proof of work while the prekeys are made ready;
 * `uploadIdentityAndPrekeys` posts the identity, stores the secrets and only then posts the public
 * prekeys; `checkPublished` compares the relay's record with the identity's own keys. Failures
 * travel as results with `ok: false`, and thrown errors are turned into such results while the
 * profile is still the active one. `signRelayRequest` also serves requests made elsewhere.
 */
import type { Identity } from "@/crypto/identity";
import { mirrorPreKeys, type PreKeySecrets } from "@/crypto/prekeyMirror";
import { persistSpkWithReadback } from "@/crypto/prekeySecrets";
import { publicPart, taggedError } from "@/crypto/prekeySet";
import { ensureDevicePreKeys, notePreKeysAccepted } from "@/crypto/prekeys";
import { vault } from "@/crypto/vault";
import type { PublicPreKey, SignedPublicPreKey } from "@/crypto/x3dh";
import {
  getActiveDbSlot,
  guardProfile,
  noteSetRefused,
  noteSetSent,
  saveOpkSecrets,
  setSpkKeyId,
  tryForProfile,
} from "@/db/local";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { fetchPowChallenge, solvePoW } from "@/net/proofOfWork";
import { withoutTrailingSlash } from "@/net/relay";
import { learnRelayTime, relayNow } from "@/net/relayClock";
import { type RelayResponse, relayFetch } from "@/net/relayFetch";
import { toB64, utf8 } from "@/utils/encoding";
import { isNumber, parseRecord } from "@/utils/json";
import { lookupIdentityOn } from "./identityDirectory";

/** How an identity becomes known to a relay, with the prekeys by which others can reach it. */

type RegistrationResult = { ok: true } | RegistrationFailure;

interface RegistrationFailure {
  ok: false;
  error: string;
  /** When the relay asked to wait. */
  retryAfterMs?: number;
}

interface Refusal extends RegistrationFailure {
  /** The relay has this identity already. */
  isKnown?: boolean;
  /** The answer got lost, or tells nothing: what was sent may have been taken. */
  isInDoubt?: boolean;
  /** It counted as signed at another time. Now that the relay has told its own, it may be taken. */
  isClockSet?: boolean;
}

interface IdentityUpload {
  identity: Identity;
  /**
   * For storage on the device; what gets posted are the public parts below.
   */
  secrets: PreKeySecrets;
  relayBaseUrl: string;
  powChallenge: string;
  powNonce: string;
  oneTimePreKeys: readonly PublicPreKey[];
  signedPreKey: SignedPublicPreKey;
  pqSignedPreKey?: SignedPublicPreKey;
}

const POST_LIMIT_MS = 10_000;
const SIGNED_WINDOW_MS = 30_000;
const KEPT_BODY_LENGTH = 200;
const SECRET_FIELDS = ["secretKey", "secretKeyB64", "secretStored"];

/** The signature of a request that only the identity itself may make, within half a minute. */
export function signRelayRequest(
  { orvelId, signingSecretKey }: Pick<Identity, "orvelId" | "signingSecretKey">,
  purpose: "prekeys" | "delete" | "turn",
  ts = relayNow(),
): { sig: string; ts: number } {
  // Only the number of the window is signed: 59999 gives 1 and 60000 gives 2, so times within one
  // window share a message. The exact `ts` goes along beside the signature.
  const message = `${orvelId}:${purpose}:${Math.floor(ts / SIGNED_WINDOW_MS)}`;
  return { sig: toB64(vault.sign(signingSecretKey, utf8(message))), ts };
}

/**
 * Gives milliseconds, from the body or else from the header's seconds. A missing header counts as
 * 0 and a date becomes NaN; both give undefined.
 */
export function parseRetryAfterMs(
  body: string,
  response: Pick<RelayResponse, "headers">,
): number | undefined {
  const { retryAfterMs } = parseRecord(body) ?? {};
  if (isNumber(retryAfterMs) && retryAfterMs > 0) return retryAfterMs;
  const seconds = Number(response.headers.get("Retry-After") ?? 0);
  return Number.isFinite(seconds) && seconds > 0 ? seconds * 1000 : undefined;
}

/** For the active profile. A switch ends it. */
export async function persistPrekeySecretsDurably(
  secrets: PreKeySecrets,
): Promise<{ ok: boolean }> {
  const { signedPreKey, opkSecrets } = secrets;
  // Read before the first wait, as another slot may be active by the time the mirror is written.
  const slot = getActiveDbSlot();
  if (!(await tryForProfile(persistSpkWithReadback(signedPreKey)))) return { ok: false };
  // `ok` tells of the signed prekey's secret alone; how these two end doesn't change it.
  await tryForProfile(Promise.all([setSpkKeyId(signedPreKey.keyId), saveOpkSecrets(opkSecrets)]));
  void mirrorPreKeys(slot, secrets); // a second copy is nothing to wait for
  return { ok: true };
}

/** Null when the relay took it. */
async function post(step: string, url: string, body: object): Promise<Refusal | null> {
  let response: RelayResponse;
  try {
    response = await relayFetch(url, {
      method: "POST",
      headers: { "Content-Type": "application/json", Accept: "application/json" },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(POST_LIMIT_MS),
    });
  } catch (error) {
    const message = (error instanceof Error && error.message) || "unknown";
    return { ok: false, error: `${step}: network error: ${message}`, isInDoubt: true };
  }
  const { status } = response;
  if (status === 200 || status === 201) return null;
  // The error, the waiting time, the search for a conflict and the relay's time are all read from
  // this shortened text, so what the relay has to tell must fit in it.
  const text = (await response.text().catch(() => "")).slice(0, KEPT_BODY_LENGTH);
  // A 409 counts as known and a 503 as in doubt. The relay's time is learned only from a 401, and
  // changes what later signatures are made for.
  return {
    ok: false,
    error: `${step}: HTTP ${status}${text && ` — ${text}`}`,
    retryAfterMs: parseRetryAfterMs(text, response),
    isKnown: status === 409 || /conflict|already/i.test(text),
    isInDoubt: status >= 500,
    isClockSet: status === 401 && learnRelayTime(text),
  };
}

async function uploadIdentityAndPrekeys(upload: IdentityUpload): Promise<{ ok: true } | Refusal> {
  const { identity, secrets, oneTimePreKeys, signedPreKey, pqSignedPreKey } = upload;
  const { orvelId, publicKeyB64, signingPublicKeyB64 } = identity;
  const relay = withoutTrailingSlash(upload.relayBaseUrl);
  // Made before the first wait and called after each post, since the profile can be switched while
  // the relay answers.
  const checkProfile = guardProfile(identity.secretKey.slot);
  // Goes by the names of fields, not their values: one that is present but undefined is refused
  // too.
  const hasSecret = (record: object) => SECRET_FIELDS.some((name) => name in record);
  if ([signedPreKey, ...oneTimePreKeys].some(hasSecret)) {
    return { ok: false, error: "prekeys: refusing to upload — secret material detected" };
  }

  const identityRefusal = await post("identity", `${relay}/identity`, {
    orvelId,
    publicKey: publicKeyB64,
    signingPublicKey: signingPublicKeyB64,
    powChallenge: upload.powChallenge,
    powNonce: upload.powNonce,
  });
  checkProfile();
  // A known identity ends here as well, with `isKnown`, before any prekeys are stored or sent.
  if (identityRefusal) return identityRefusal;

  const { keyId } = signedPreKey;
  // Must come before publishing: others may use a prekey as soon as the relay has it, and without
  // its secret their messages couldn't be opened.
  if (!(await persistPrekeySecretsDurably(secrets)).ok) {
    return {
      ok: false,
      error: `prekeys: could not persist SPK secret for keyId ${keyId} — refusing to publish`,
    };
  }

  // Noted before the request, so that the set counts as sent even if the app ends before the
  // answer comes.
  await noteSetSent(keyId);
  const publish = async () => {
    // Signed anew at each call; a repeated signature would still carry the time that the relay
    // refused.
    const signature = signRelayRequest(identity, "prekeys");
    const keys = { signedPreKey, oneTimePreKeys, pqSignedPreKey };
    const refusal = await post("prekeys", `${relay}/prekeys`, { orvelId, ...signature, ...keys });
    checkProfile();
    return refusal;
  };
  const firstRefusal = await publish();
  // One repeat at most, and only after the relay's time was learned. The second answer then
  // replaces the first.
  const prekeysRefusal = firstRefusal?.isClockSet ? await publish() : firstRefusal;
  if (prekeysRefusal) {
    // After a network error or a 5xx the relay may hold the keys, so the set stays noted as sent.
    if (!prekeysRefusal.isInDoubt) await noteSetRefused(keyId);
    return prekeysRefusal;
  }
  await tryForProfile(notePreKeysAccepted(identity, keyId));
  return { ok: true };
}

/**
 * Puts the step's name on whatever the work throws, so that the final error tells where it came
 * from.
 */
async function step<T>(name: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw taggedError(name, error);
  }
}

/**
 * Makes the identity known to its home relay, or to another one. An identity that the relay knows
 * already counts as registered; its prekeys are renewed after the next login. Fails only when the
 * identity's profile isn't the active one any more.
 */
export async function ensureRegistered(
  identity: Identity,
  options: { relayBaseUrl?: string } = {},
): Promise<RegistrationResult> {
  const relayBaseUrl = options.relayBaseUrl ?? homeRelayBaseUrl();
  const checkProfile = guardProfile(identity.secretKey.slot);
  try {
    const { challenge, difficulty } = await step("fetchPowChallenge", () =>
      fetchPowChallenge(relayBaseUrl),
    );
    // Neither needs the other's result, so the work for the relay and the prekeys run at the same
    // time.
    const [powNonce, set] = await Promise.all([
      step("solvePoW", () => solvePoW(challenge, difficulty)),
      step("ensureDevicePreKeys", () => ensureDevicePreKeys(identity)),
    ]);
    const upload = await uploadIdentityAndPrekeys({
      identity,
      secrets: set,
      relayBaseUrl,
      powChallenge: challenge,
      powNonce,
      oneTimePreKeys: set.oneTimePreKeys,
      signedPreKey: publicPart(set.signedPreKey),
      pqSignedPreKey: publicPart(set.pqSignedPreKey),
    });
    // A known identity isn't a failure yet: whether the relay holds the right keys is decided by
    // `checkPublished`.
    if (!upload.ok && !upload.isKnown) {
      const { error, retryAfterMs } = upload;
      return { ok: false, error, ...(retryAfterMs && { retryAfterMs }) };
    }
    return await checkPublished(relayBaseUrl, identity);
  } catch (error) {
    // Throws after a switch of profile, so that the caller gets a rejection and not an ordinary
    // failure.
    checkProfile();
    // A leading "[" marks an error that `step` has tagged; only others get the tag of the whole
    // function.
    const isTagged = error instanceof Error && error.message.startsWith("[");
    const failure = isTagged ? error : taggedError("ensureRegistered", error);
    return { ok: false, error: failure.message };
  }
}

/** Whether the relay tells others the right keys: anyone who knows the public one can be faster. */
async function checkPublished(
  relayBaseUrl: string,
  { orvelId, publicKeyB64, signingPublicKeyB64 }: Identity,
): Promise<RegistrationResult> {
  try {
    const record = await lookupIdentityOn(withoutTrailingSlash(relayBaseUrl), orvelId);
    // False when both keys match, otherwise the name of the first that doesn't. A record without a
    // signing key counts as a wrong one.
    const wrongKey =
      (record.publicKey !== publicKeyB64 && "public") ||
      (record.signingPublicKey !== signingPublicKeyB64 && "signing");
    if (!wrongKey) return { ok: true };
    return { ok: false, error: `Relay returned a different ${wrongKey} key — key mismatch` };
  } catch (error) {
    // The relay may well have taken everything by now; a later call then finds the identity known
    // and comes straight to this check.
    const { message } = taggedError("lookupIdentity", error);
    return { ok: false, error: `Upload ok but verification failed: ${message}` };
  }
}
