import type { Identity } from "@/crypto/identity";
import { type VaultKey, vault } from "@/crypto/vault";
import { getSecretKeySlot, guardProfile } from "@/db/local";
import { namedTimers } from "@/platform/time/namedTimers";
import { useIdentity } from "@/store/identity";
import { useProfiles } from "@/store/profiles";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";

/**
 * The keys of the phone's other profiles, to tell what is for one of them. They are opened once for all
 * mail of a while, and closed with any change of the profiles: in the decoy none is open.
 */

const KEPT_OPEN_MS = 10_000;

/** Null when one can't be had. */
type Keys = readonly VaultKey[] | null;

let open: Promise<Keys> | null = null;
const timers = namedTimers<"close">();

/** Null when that can't be told. */
export async function opensForOthers(
  identity: Identity,
  opensWith: (key: VaultKey) => boolean,
): Promise<boolean | null> {
  const checkProfile = guardProfile(identity.secretKey.slot);
  checkProfile();
  if (!open) {
    open = openKeys(identity);
    timers.set("close", KEPT_OPEN_MS, close);
  }
  const keys = await open;
  checkProfile();
  return keys?.some(opensWith) ?? null;
}

function close(): void {
  const closed = open;
  open = null;
  timers.clear();
  void closed?.then(release);
}

function release(keys: Keys): void {
  for (const key of keys ?? []) vault.release(key);
}

async function openKeys({ secretKey }: Identity): Promise<Keys> {
  const checkProfile = guardProfile();
  const keys: VaultKey[] = [];
  try {
    await useProfiles.getState().hydrate(); // else only the screens that show them do it
    await inTurn(locks.newProfile, async () => {
      checkProfile();
      for (const slot of otherSlots(secretKey.slot)) {
        const secret = await ss.get(getSecretKeySlot(slot));
        checkProfile();
        if (!secret) throw new Error("the key isn't on this phone");
        await vault.unlock(slot); // makes one for a profile that is gone: none is deleted meanwhile
        checkProfile();
        keys.push(vault.openStored(slot, "x25519", secret).key);
      }
    });
    return keys;
  } catch {
    release(keys);
    return null;
  }
}

/** Fails while the list isn't loaded. */
function otherSlots(own: string): string[] {
  const { identity, slotsList } = useIdentity.getState();
  if (identity?.secretKey.slot !== own) throw new Error("the profiles aren't loaded");
  const shown = useProfiles.getState().profiles.map(({ slotId }) => slotId);
  return [...new Set([...slotsList, ...shown])].filter((slot) => slot !== own);
}

useIdentity.subscribe(({ identity, slotsList }, before) => {
  if (identity !== before.identity || slotsList !== before.slotsList) close();
});
