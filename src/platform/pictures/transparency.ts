const LETTER_L = 0x4c;
const LETTER_X = 0x58;
const FLAG = 0x10;

/** Of a WebP file, from its first bytes. A plain one ("VP8 ") has nothing transparent. */
export function tellsTransparency(head: Uint8Array): boolean {
  const kind = head[15];
  if (kind === LETTER_X) return ((head[20] ?? 0) & FLAG) !== 0;
  return kind === LETTER_L && ((head[24] ?? 0) & FLAG) !== 0;
}
