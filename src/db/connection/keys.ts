import { nacl } from "@/crypto/primitives";
import { fromB64, toB64 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { databaseFileOf, dbEncKeySlot, getActiveDbSlot } from "@/utils/slots";
import { isEncrypted } from "./databaseFile";
import { DbKeyMismatchError } from "./errors";
import { slotInUse } from "./slotInUse";

const KEY_BYTES = 32;

const cache = new Map<string, Uint8Array>();
const loads = new Map<string, Promise<Uint8Array>>();
let mayOpen = true;

/** For a wipe: what can't be opened doesn't come back. */
export function refuseDbKeys(): void {
  mayOpen = false;
}

export function allowDbKeys(): void {
  mayOpen = true;
}

export function needDbKeys(): void {
  if (!mayOpen) throw new Error("the profiles are being deleted");
}

async function loadOrCreate(slot: string): Promise<Uint8Array> {
  const isActive = slot === getActiveDbSlot();
  const item = dbEncKeySlot(slot);
  const stored = await ss.get(item);
  if (stored) return fromB64(stored);
  // A key store may miss an item once and have it the next time. A new key would replace it for good.
  if (await isEncrypted(databaseFileOf(slot))) {
    throw new DbKeyMismatchError("encrypted file, key not in secure store");
  }
  if (isActive && slot !== (await slotInUse())) {
    throw new DbKeyMismatchError("another profile is in use");
  }
  const key = nacl.randomBytes(KEY_BYTES);
  await ss.set(item, toB64(key));
  return key;
}

/** The key of a slot's database, made when it is first asked for and there is no database. */
export async function getDbKey(slot: string = getActiveDbSlot()): Promise<Uint8Array> {
  needDbKeys();
  const cached = cache.get(slot);
  if (cached) return cached;
  const running = loads.get(slot);
  if (running) return running;
  // A load that was forgotten may still be making the key: a second one would lock its database.
  const load = inTurn(locks.item(dbEncKeySlot(slot)), () => loadOrCreate(slot));
  loads.set(slot, load);
  try {
    const key = await load;
    // Forgotten while it was loading: it may be gone from the store by now.
    if (loads.get(slot) === load) cache.set(slot, key);
    return key;
  } finally {
    if (loads.get(slot) === load) loads.delete(slot);
  }
}

export function forgetDbKey(slot: string): void {
  cache.delete(slot);
  loads.delete(slot);
}
