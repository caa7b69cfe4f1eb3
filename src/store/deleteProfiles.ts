import { deleteAccountOnRelay } from "@/api/accountDeletion";
import type { Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { getSecretKeySlot, getSignSecretKeySlot, primarySlotOf } from "@/db/local";
import { relaysWithAccount } from "@/net/homeRelay";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { guardMode } from "@/runtime/profileGuard";
import { messageOf } from "@/utils/messageOf";
import { ss } from "@/utils/secureStore";
import { eraseUnlisted, registrationsEnd, useIdentity } from "./identity";
import { goOffline, goOnlineIfPossible, withdrawPush } from "./identity/engineHooks";
import { unlistSlots } from "./identity/removal";
import { slotDbExists, useProfiles } from "./profiles";
import { isRelayPaused, useRelayPause } from "./relayPause";
import { isDuress } from "./shownData";

interface ProfileDeletion {
  slots: readonly string[];
  /** Their accounts go first, each at its own relay. */
  forever: boolean;
  /** The user's choice, where the primary profile goes and several stay. */
  newPrimary: string | null;
}

/** A profile whose account may still be there. */
export interface AccountLeft {
  slotId: string;
  error: string;
}

type DeletionOutcome =
  /** Something that couldn't be erased yet is left: only a wipe of the whole phone ends so. */
  | { ok: true; isLeft: boolean }
  /** Nothing on the phone has changed. */
  | { ok: false; failed: AccountLeft[] };

/** Enough for a second request, to a relay whose clock is wrong. */
const FORMER_RELAY_LIMIT_MS = 20_000;
/** The first status that tells of a fault, and of no refusal. */
const SERVER_FAULT = 500;

/**
 * May be called again with the same profiles: what has been done by then stays done, and no other
 * profile takes the place of one that is gone. Once it has asked a relay, nothing connects until
 * `resumeRelay`.
 */
export async function deleteProfiles(request: ProfileDeletion): Promise<DeletionOutcome> {
  // Without a profile there would be no lock, and so no way back to the user's own.
  if (isDuress()) throw new Error("Some data can't be deleted yet.");
  const checkMode = guardMode(); // the decoy's data may be in the stores after any wait
  const { slotsList, activeSlotId } = useIdentity.getState();
  const shown = useProfiles.getState().profiles.map(({ slotId }) => slotId);
  const slots = [...new Set([...slotsList, ...shown])]; // the list may have been missed once
  const deleted = slots.filter((slot) => request.slots.includes(slot));
  const kept = slots.filter((slot) => !deleted.includes(slot));
  if (request.forever && deleted.length > 0) {
    const failed = await deleteAccounts(deleted, checkMode);
    if (failed.length > 0) return { ok: false, failed };
  }

  const isAnyLeft = await some(kept, async (slot) => (await slotDbExists(slot)) !== false);
  checkMode();
  if (!isAnyLeft) {
    return { ok: true, isLeft: !(await useIdentity.getState().reset()) };
  }
  const primary = primarySlotOf(slotsList);
  const usable = await filter(kept, slotIsUsable);
  const wanted = [primary, request.newPrimary, ...usable].filter((slot) => slot !== null);
  const candidates = [...new Set(wanted)].filter((slot) => usable.includes(slot));
  const opened = deleted.includes(activeSlotId) ? await openOneOf(candidates) : candidates[0];
  const first = usable.includes(primary) ? primary : opened;

  const left = await unlistSlots(deleted, first);
  checkMode();
  useIdentity.setState({ slotsList: left });
  await useProfiles.getState().applyDeletion(request.slots, left);
  await eraseUnlisted();
  return { ok: true, isLeft: false };
}

async function filter<T>(items: readonly T[], test: (item: T) => Promise<boolean>): Promise<T[]> {
  const results = await Promise.all(items.map(test));
  return items.filter((_, i) => results[i]);
}

const some = async <T>(items: readonly T[], test: (item: T) => Promise<boolean>) =>
  (await filter(items, test)).length > 0;

/** Whether it can be tried as the active one. What can't be told counts in its favour. */
export async function slotIsUsable(slot: string): Promise<boolean> {
  try {
    const secrets = [getSecretKeySlot(slot), getSignSecretKeySlot(slot)];
    if ((await Promise.all(secrets.map(ss.get))).some((secret) => !secret)) return false;
  } catch {
    return true;
  }
  return (await slotDbExists(slot)) !== false;
}

/** Where none opens, the active profile stays in use. */
async function openOneOf(slots: readonly string[]): Promise<string> {
  for (const slot of slots) {
    try {
      await useIdentity.getState().switchSlot(slot);
      return slot;
    } catch {}
  }
  throw new Error("could not open another profile");
}

async function deleteAccounts(
  slots: readonly string[],
  checkMode: () => void,
): Promise<AccountLeft[]> {
  if (!isRelayPaused()) {
    await withdrawPush().catch(() => {});
    useRelayPause.setState({ isPaused: true });
    goOffline();
  }
  await registrationsEnd(); // one that arrives later would bring the account back
  const failed: AccountLeft[] = [];
  for (const slotId of slots) {
    checkMode();
    const error = await deleteAccountOf(slotId).catch(messageOf);
    if (error !== null) failed.push({ slotId, error });
  }
  return failed;
}

type Signer = Pick<Identity, "orvelId" | "signingSecretKey">;

/** Null when the account is gone, else why it may not be. */
async function deleteAccountOf(slot: string): Promise<string | null> {
  const { activeSlotId, identity } = useIdentity.getState();
  if (slot === activeSlotId) {
    return identity ? deleteAtRelays(slot, identity) : "no identity";
  }
  const { profiles } = useProfiles.getState();
  const orvelId = profiles.find(({ slotId }) => slotId === slot)?.orvelId;
  if (!orvelId) return "unknown account id";
  const secret = await ss.get(getSignSecretKeySlot(slot)).catch(() => null);
  if (!secret) return "signing key not on this device";
  await vault.unlock(slot);
  const { key } = vault.openStored(slot, "ed25519", secret);
  try {
    return await deleteAtRelays(slot, { orvelId, signingSecretKey: key });
  } finally {
    vault.release(key);
  }
}

async function deleteAtRelays(slot: string, signer: Signer): Promise<string | null> {
  const { home, left } = await relaysWithAccount(slot);
  const deletion = await deleteAccountOnRelay(signer, { relayBaseUrl: home });
  if (!deletion.ok) return deletion.error;
  const refusals = await Promise.all(left.map((relay) => refusalOfFormer(relay, signer)));
  return refusals.find((refusal) => refusal !== null) ?? null;
}

/** A relay that a profile is moving away from may be gone for good: null also where none answers. */
async function refusalOfFormer(relayBaseUrl: string, signer: Signer): Promise<string | null> {
  const deleteThere = () => deleteAccountOnRelay(signer, { relayBaseUrl });
  const deletion = await withTimeLimit(FORMER_RELAY_LIMIT_MS, "", deleteThere).catch(() => null);
  if (!deletion || deletion.ok) return null;
  const { status = SERVER_FAULT, error } = deletion;
  return status < SERVER_FAULT ? error : null;
}

/** To be called when the user is through with the deletion, however it ended. */
export function resumeRelay(): void {
  if (!isRelayPaused()) return;
  useRelayPause.setState({ isPaused: false });
  const { identity, retryPublish } = useIdentity.getState();
  if (!identity || isDuress()) return;
  void retryPublish(false, { isAutomatic: true }); // a profile that was never active before
  goOnlineIfPossible(identity);
}
