import { ensureRegistered } from "@/api/registration";
import { type RelayFault, verifyRelay } from "@/api/verifyRelay";
import type { Identity } from "@/crypto/identity";
import { getAcceptedSpkKeyId, guardProfile, setSpkCreatedAt } from "@/db/local";
import {
  baseUrlOf,
  changeHomeRelay,
  getHomeRelay,
  getHomeRelaySetting,
  leftRelays,
  movedTo,
} from "@/net/homeRelay";
import { getLastMailboxConnectEpoch, setLastMailboxConnectEpoch } from "@/net/mailboxId";
import { canonicalRelay, type RelayRef, sameRelay } from "@/net/relay";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { isDuress } from "@/store/shownData";
import { connectIfPossible, disconnect } from "./client";
import { broadcastProfileUpdate } from "./profile/broadcast";

const ANNOUNCEMENT_LIMIT_MS = 30_000;

export type MigrationResult =
  | { ok: true }
  | { ok: false; error: RelayFault | "same_relay" }
  | { ok: false; error: "register_failed"; detail: string };

/**
 * Moves the identity to another relay, or back to the official one (null). Nothing is stored unless
 * it is registered there. Fails when that can't be stored, or another profile is open by then.
 */
export async function migrateHomeRelay(
  target: RelayRef | null,
  identity: Identity,
): Promise<MigrationResult> {
  const relay = canonicalRelay(target);
  const { slot } = identity.secretKey;
  const checkProfile = guardProfile(slot);
  if (isDuress()) return { ok: false, error: "unreachable" };
  if (sameRelay(relay, getHomeRelay())) return { ok: false, error: "same_relay" };
  if (relay) {
    const check = await verifyRelay(relay);
    if (!check.ok) return check;
  }
  const publishedBefore = await getAcceptedSpkKeyId();
  const registration = await ensureRegistered(identity, { relayBaseUrl: baseUrlOf(relay) });
  if (!registration.ok) {
    return { ok: false, error: "register_failed", detail: registration.error };
  }
  const announce = () => broadcastProfileUpdate(identity, { force: true });
  await withTimeLimit(ANNOUNCEMENT_LIMIT_MS, "", announce).catch(() => {});
  const emptiedDay = (await getLastMailboxConnectEpoch(slot).catch(() => null)) ?? undefined;

  checkProfile();
  // A relay that knew the identity hands out older prekeys, whose secrets may be gone, or on a lost phone:
  // the login renews them.
  if ((await getAcceptedSpkKeyId()) === publishedBefore) await setSpkCreatedAt(0);
  checkProfile();
  const former = leftRelays(getHomeRelaySetting()).find((left) => sameRelay(left.relay, relay));
  // Its mailboxes were emptied up to that day, whatever the present relay has handed over since.
  if (former) await setLastMailboxConnectEpoch(former.emptiedDay ?? 0, slot);
  checkProfile();
  await changeHomeRelay((setting) => movedTo(relay, Date.now(), setting, emptiedDay));
  checkProfile();
  disconnect();
  connectIfPossible(identity);
  return { ok: true };
}
