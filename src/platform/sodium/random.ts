const DRAW_MAX = 65_536;

/** libsodium's WebAssembly build draws four bytes at a time: its nonces cost more than its ciphers. */
export function randomBytes(length: number): Uint8Array {
  const out = new Uint8Array(length);
  for (let at = 0; at < length; at += DRAW_MAX) {
    crypto.getRandomValues(out.subarray(at, at + DRAW_MAX));
  }
  return out;
}
