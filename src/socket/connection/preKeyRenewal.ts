import type { Identity } from "@/crypto/identity";
import { preKeyWaitMs, uploadPreKeys } from "@/crypto/prekeys";
import {
  getAcceptedSpkKeyId,
  getSpkCreatedAt,
  loadUnansweredSets,
  setSpkCreatedAt,
} from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { namedTimers } from "@/platform/time/namedTimers";
import { DAY_MS } from "@/utils/durations";
import { getSocket, isConnected, type RelaySocket } from "../relaySocket";

/** Sees to it at every login that the relay has prekeys to hand out, and that they are this phone's. */

export const SPK_ROTATION_INTERVAL_MS = 7 * DAY_MS;
const MIN_ONE_TIME_PREKEYS = 20;
/** So often the relay is asked whether it has those whose answer got lost. */
const ASKING_MS = 15_000;

const timers = namedTimers<"upload">();

/** `opkCount`: one-time prekeys that the relay still has. */
export async function renewPreKeys(
  socket: RelaySocket,
  identity: Identity,
  deviceId: string,
  opkCount: number,
): Promise<void> {
  stopRenewingPreKeys();
  const isDue =
    opkCount < MIN_ONE_TIME_PREKEYS ||
    (await isSignedPreKeyStale(Date.now())) ||
    (await areOfAnotherPhone());
  if (isDue) await upload(socket, identity, deviceId);
}

export const stopRenewingPreKeys = (): void => timers.clear("upload");

/** After a lost answer it is repeated when its time has come: the next login may be far off. */
async function upload(socket: RelaySocket, identity: Identity, deviceId: string): Promise<void> {
  const { slot } = identity.secretKey;
  await runForProfile(slot, () => uploadPreKeys(identity, deviceId)).catch(() => {});
  const waitMs = await runForProfile(slot, preKeyWaitMs).catch(() => 0);
  if (waitMs === 0 || getSocket() !== socket) return;
  const repeat = async () => {
    const { size } = await runForProfile(slot, loadUnansweredSets);
    if (size > 0 && isConnected()) await upload(socket, identity, deviceId);
  };
  timers.set("upload", Math.min(waitMs, ASKING_MS), () => void repeat().catch(() => {}));
}

/** As after the identity was brought over: nobody can open a session with this phone then. */
const areOfAnotherPhone = async (): Promise<boolean> =>
  (await getAcceptedSpkKeyId().catch(() => 0)) === null;

/** Whether the signed prekey is due for replacement. One of unknown age counts from now on. */
async function isSignedPreKeyStale(now: number): Promise<boolean> {
  try {
    const createdAt = await getSpkCreatedAt();
    if (createdAt !== null) return now - createdAt >= SPK_ROTATION_INTERVAL_MS;
    await setSpkCreatedAt(now);
  } catch {}
  return false;
}
