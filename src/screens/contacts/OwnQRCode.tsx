import { ActivityIndicator, StyleSheet, View } from "react-native";
import { BrandedQR } from "@/components/BrandedQR";
import { encodeIdentityQR } from "@/net/inviteLinks";
import { type ThemePalette, useTheme } from "@/theme";
import { useOwnLink } from "./ownAddress";

interface OwnQRCodeProps {
  size: number;
  /** In the palette's colours. */
  themed?: boolean;
}

/** Light space around the code, without which scanners don't find it. */
const MARGIN = 20;

const BLACK_ON_WHITE = { color: "#0a0a0a", background: "#ffffff", accent: "#0d8f5f" };

/** Scanners want dark on light, also where all else is light on dark. */
const paletteColors = (t: ThemePalette) =>
  t.dark
    ? { color: t.bg, background: t.text, accent: t.accentDeep }
    : { color: t.text, background: t.surface, accent: t.accent };

/** The code that adds the user as a contact. Its card waits for it. */
export function OwnQRCode({ size, themed = false }: OwnQRCodeProps) {
  const { t } = useTheme();
  const text = useOwnLink(encodeIdentityQR);
  const colors = themed ? paletteColors(t) : BLACK_ON_WHITE;
  const side = size + 2 * MARGIN;
  return (
    <View
      style={[
        styles.card,
        { width: side, height: side, borderRadius: t.radius, backgroundColor: colors.background },
      ]}
    >
      {text ? (
        <BrandedQR value={text} size={size} {...colors} />
      ) : (
        <ActivityIndicator size="large" color={colors.accent} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { alignSelf: "center", alignItems: "center", justifyContent: "center" },
});
