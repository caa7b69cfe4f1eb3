import { exportIdentitySecrets, type Identity } from "@/crypto/identity";
import { exportSpkForLinkedDevice } from "@/crypto/prekeys";
import { nacl } from "@/crypto/primitives";
import { guardProfile, loadLatestSpkSecret, loadSpkSecret, perProfile } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { deviceList } from "@/store/deviceList";
import { isDuress } from "@/store/shownData";
import { toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { isNumber, isRecord, isText } from "@/utils/json";
import { getSocket, isConnected, type RelaySocket, requestRelay } from "./relaySocket";
import { renewSelfSession } from "./sending/selfCopies";

/**
 * Desktops that share the identity of this phone. The phone hands them its keys, and from then on the
 * relay lets them in.
 */

export interface LinkedDevice {
  id: string;
  name?: string;
  /** Epoch ms, or a date in whatever form the relay writes it. */
  linkedAt?: number | string;
}

const LINK_LIMIT_MS = 8_000;
/** After a night the answer comes behind all the mail. Copies wait for it; a lost connection ends it. */
const LIST_LIMIT_MS = 5 * 60_000;
/** The list is stored, and each start reads the whole key store: an endless one would be the last. */
const MAX_DEVICES = 100;
const MAX_TEXT_LENGTH = 200;
const MAX_REST_LENGTH = 2_000;
export const RELAY_TIMED_OUT = "relay_timed_out";
export const INVALID_DESKTOP_KEY = "invalid_desktop_key";
export const NO_SOCKET = "Socket not connected";

const isShortText = (value: unknown): value is string =>
  isText(value) && value.length <= MAX_TEXT_LENGTH;

/** What can't be drawn is left out. */
function parseDevice(value: unknown): LinkedDevice | null {
  if (!isRecord(value) || !isShortText(value.id)) return null;
  const { id, name, linkedAt, ...rest } = value;
  return {
    ...(JSON.stringify(rest).length <= MAX_REST_LENGTH && rest),
    id,
    ...(isText(name) && { name: name.slice(0, MAX_TEXT_LENGTH) }),
    ...((isNumber(linkedAt) || isShortText(linkedAt)) && { linkedAt }),
  };
}

const isDevice = (value: unknown): value is LinkedDevice =>
  isRecord(value) &&
  isText(value.id) &&
  (value.name === undefined || isText(value.name)) &&
  (value.linkedAt === undefined || isNumber(value.linkedAt) || isText(value.linkedAt));

/** As the relay has last told them. */
export const knownDevices = deviceList("orvel.linked_devices.json", isDevice);

/** By profile: what the relay has told of it last, or is telling now. */
const latest = perProfile(() => ({ hasDesktop: Promise.resolve(false) }));

/** Whether one is linked to the identity. Waits for a relay that has just been asked. */
export const hasDesktop = (): Promise<boolean> => latest().hasDesktop;

function needRelay(): RelaySocket {
  const socket = getSocket();
  if (isDuress() || !socket || !isConnected()) throw new Error(NO_SOCKET);
  return socket;
}

async function ask(event: string, payload: object, limitMs?: number) {
  const checkProfile = guardProfile();
  try {
    return await requestRelay(event, payload, limitMs);
  } catch {
    checkProfile();
    throw new Error(RELAY_TIMED_OUT);
  }
}

/** Asks the relay. Fails when it doesn't tell. */
export async function fetchDevices(identity: Identity): Promise<readonly LinkedDevice[]> {
  needRelay();
  const own = latest();
  const before = own.hasDesktop;
  const asking = askForDevices(identity);
  own.hasDesktop = asking.then(
    (devices) => devices.length > 0,
    () => before,
  );
  return asking;
}

const askForDevices = ({ secretKey }: Identity): Promise<readonly LinkedDevice[]> =>
  runForProfile(secretKey.slot, async (checkProfile) => {
    const { ok, devices } = await ask("device:list", {}, LIST_LIMIT_MS);
    checkProfile();
    if (!ok || !Array.isArray(devices)) throw new Error("no_devices");
    const parsed = devices
      .slice(0, MAX_DEVICES)
      .map(parseDevice)
      .filter((device) => device !== null);
    await knownDevices.change(() => parsed).catch(() => {});
    return parsed;
  });

/** Ends once the relay has confirmed that it refuses the device from now on. */
export async function revokeDevice({ secretKey }: Identity, deviceId: string): Promise<void> {
  needRelay();
  await runForProfile(secretKey.slot, async (checkProfile) => {
    const { ok, error } = await ask("device:revoke", { deviceId });
    checkProfile();
    if (!ok) throw new Error(error || "revoke_failed");
    const left = await knownDevices.change((devices) =>
      devices.filter(({ id }) => id !== deviceId),
    );
    latest().hasDesktop = Promise.resolve(left.length > 0);
  });
}

/**
 * Hands the identity to the desktop that shows this key. After a `RELAY_TIMED_OUT` it may have it all
 * the same.
 */
export async function linkDesktop(identity: Identity, desktopPubKey: string): Promise<void> {
  const desktopKey = tryFromB64(desktopPubKey, nacl.box.publicKeyLength);
  if (!desktopKey) throw new Error(INVALID_DESKTOP_KEY);
  const socket = needRelay();
  const { slot } = identity.secretKey;
  await runForProfile(slot, async (checkProfile) => {
    // First, for the phone may be off by the time that the desktop has the keys.
    const spkId = await renewSelfSession(identity, socket);
    const payload = utf8(await linkPayload(identity, spkId));
    checkProfile();
    const request = { desktopPubKey, ...sealFor(desktopKey, payload) };
    const before = latest().hasDesktop;
    latest().hasDesktop = Promise.resolve(true); // also without an answer
    const { ok, error } = await ask("device:link:approve", request, LINK_LIMIT_MS);
    checkProfile();
    if (ok) return;
    latest().hasDesktop = before;
    throw new Error(error || "link_failed");
  });
}

/** With the signed prekey that the relay hands out, which the desktop reads its copies with. */
async function linkPayload(identity: Identity, spkId: number): Promise<string> {
  const handedOut = await loadSpkSecret(spkId);
  const spk = handedOut ? { keyId: spkId, b64: handedOut } : await loadLatestSpkSecret();
  const { secretKey, signingSecretKey } = exportIdentitySecrets(identity);
  try {
    return JSON.stringify({
      orvelId: identity.orvelId,
      publicKeyB64: identity.publicKeyB64,
      secretKeyB64: toB64(secretKey),
      signingPublicKeyB64: identity.signingPublicKeyB64,
      signingSecretKeyB64: toB64(signingSecretKey),
      ...(spk && {
        spkSecretB64: exportSpkForLinkedDevice(identity.secretKey.slot, spk.b64),
        spkId: spk.keyId,
      }),
    });
  } finally {
    secretKey.fill(0);
    signingSecretKey.fill(0);
  }
}

/** Wipes what it seals. */
function sealFor(desktopKey: Uint8Array, payload: Uint8Array) {
  const { publicKey, secretKey } = nacl.box.keyPair();
  const nonce = nacl.randomBytes(nacl.box.nonceLength);
  try {
    return {
      encryptedPayload: toB64(nacl.box(payload, nonce, desktopKey, secretKey)),
      nonceB64: toB64(nonce),
      mobilePubKey: toB64(publicKey),
    };
  } finally {
    secretKey.fill(0);
    payload.fill(0);
  }
}
