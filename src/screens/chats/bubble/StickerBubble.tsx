/*
 * Draws a sticker in a Frame without the bubble's colour or reactions. The 120 px sticker sits
 * centred in a 130 px tile, whose dark background is the same in every palette.
 */
import { StyleSheet } from "react-native";
import { VaultSticker } from "@/components/stickers/VaultSticker";
import { type BubbleContext, Frame } from "./Frame";

interface StickerBubbleProps {
  context: BubbleContext;
  stickerKey: string;
}

export const StickerBubble = ({ context, stickerKey }: StickerBubbleProps) => (
  <Frame context={context} isBare hasReactions={false} style={styles.tile}>
    <VaultSticker stickerKey={stickerKey} size={120} />
  </Frame>
);

const styles = StyleSheet.create({
  tile: {
    width: 130,
    height: 130,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: 16,
    backgroundColor: "#0a0e0d",
  },
});
