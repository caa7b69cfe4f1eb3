/** Replaced by the pack. */
export const VaultSticker = (_: { stickerKey: string; size?: number }) => null;
