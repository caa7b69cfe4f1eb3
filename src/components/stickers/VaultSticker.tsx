import type { StickerProps } from "./parts";
import { VAULT_PACK } from "./vaultPack";

interface VaultStickerProps extends StickerProps {
  stickerKey: string;
}

/** The sticker of a key. Of a key that this version doesn't know, nothing is drawn. */
export function VaultSticker({ stickerKey, size }: VaultStickerProps) {
  const sticker = VAULT_PACK.find(({ key }) => key === stickerKey);
  return sticker ? <sticker.Component size={size} /> : null;
}
