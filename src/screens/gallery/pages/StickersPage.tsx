/*
 * Draws the stickers of VAULT_PACK in two wrapped groups, one for each entry of SIZES, so that the
 * same artwork can be compared small and large. A sticker is centred in its tile: at size 72 in a
 * tile of 90, that leaves 9 on each side.
 */
import { StyleSheet, View } from "react-native";
import { VaultSticker } from "@/components/stickers/VaultSticker";
import { VAULT_PACK } from "@/components/stickers/vaultPack";
import { VAULT_DARK } from "@/theme";

/** In the size of the picker and in that of a message, on dark tiles in both palettes. */
const SIZES = [
  { size: 72, tile: 90, overflow: "visible" },
  { size: 120, tile: 130, overflow: "hidden" },
] as const;

/**
 * The size serves as the key of a group, so two entries of SIZES must not share one.
 */
export function StickersPage() {
  return (
    <View style={styles.page}>
      {SIZES.map(({ size, tile, overflow }) => (
        <View key={size} style={styles.group}>
          {VAULT_PACK.map(({ key }) => (
            <View key={key} style={[styles.tile, { width: tile, height: tile, overflow }]}>
              <VaultSticker stickerKey={key} size={size} />
            </View>
          ))}
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { padding: 8, gap: 24 },
  group: { flexDirection: "row", flexWrap: "wrap", justifyContent: "center", gap: 8 },
  tile: {
    alignItems: "center",
    justifyContent: "center",
    borderRadius: 12,
    backgroundColor: VAULT_DARK.surface,
  },
});
