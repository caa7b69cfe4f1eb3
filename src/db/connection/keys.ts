import { nacl } from "@/crypto/primitives";
import { fromB64, toB64 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { dbEncKeySlot, getActiveDbSlot } from "../slots";

const KEY_BYTES = 32;

const cache = new Map<string, Uint8Array>();
const loads = new Map<string, Promise<Uint8Array>>();
let mayMakeKeys = true;

/** For a wipe: a database whose key is gone can't be opened, and none comes back. */
export function refuseNewDbKeys(): void {
  mayMakeKeys = false;
}

export function allowNewDbKeys(): void {
  mayMakeKeys = true;
}

async function loadOrCreate(slot: string): Promise<Uint8Array> {
  const item = dbEncKeySlot(slot);
  let stored = await ss.get(item);
  if (!stored) {
    if (!mayMakeKeys) throw new Error("the profiles are being deleted");
    stored = toB64(nacl.randomBytes(KEY_BYTES));
    await ss.set(item, stored);
  }
  return fromB64(stored);
}

/** The key of a slot's database, made when it is first asked for. */
export async function getDbKey(slot: string = getActiveDbSlot()): Promise<Uint8Array> {
  const cached = cache.get(slot);
  if (cached) return cached;
  const running = loads.get(slot);
  if (running) return running;
  const load = loadOrCreate(slot);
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
