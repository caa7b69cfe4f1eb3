/** The secrets of opened vault keys. Outside this folder only their handles are known. */

export interface HeldKey {
  readonly slot: string;
  /** The type code that the key's blob carries. */
  readonly type: number;
  readonly secret: Uint8Array;
}

const HANDLE_LEN = 4;

const held = new Map<number, HeldKey>();
/** Never used twice, so a handle that was released can't come to mean another key. */
let lastHandle = 0;

const numberOf = (handle: Uint8Array): number =>
  handle.length === HANDLE_LEN
    ? new DataView(handle.buffer, handle.byteOffset, HANDLE_LEN).getUint32(0)
    : 0;

/** Takes the secret over and writes the new key's handle. */
export function holdSecret(handleOut: Uint8Array, key: HeldKey): void {
  lastHandle += 1;
  new DataView(handleOut.buffer, handleOut.byteOffset, HANDLE_LEN).setUint32(0, lastHandle);
  held.set(lastHandle, key);
}

/** The secret itself, not a copy: read it, and neither keep nor change it. */
export const secretOf = (handle: Uint8Array): HeldKey | null => held.get(numberOf(handle)) ?? null;

function release(handle: number, key: HeldKey): void {
  key.secret.fill(0);
  held.delete(handle);
}

/** False when nothing is held under the handle. */
export function releaseSecret(handle: Uint8Array): boolean {
  const key = secretOf(handle);
  if (key) release(numberOf(handle), key);
  return key !== null;
}

export function releaseSecrets(slot: string): void {
  for (const [handle, key] of held) {
    if (key.slot === slot) release(handle, key);
  }
}

export const heldKeys = (): number => held.size;
