/*
 * Draws the fields that set how a group looks: a preview with photo buttons, a row of colours and
 * a row of icons. Nothing chosen is kept here. The parent owns `color` and `avatar`, taps go out
 * through `onColor` and `onAvatar`, and the result comes back as new props. A photo and an icon
 * share the one `avatar` value, so taking either replaces the other.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { Avatar } from "@/components/Avatar";
import { FieldLabel } from "@/components/FieldLabel";
import { PhotoButtons } from "@/components/PhotoButtons";
import { colourKey } from "@/i18n/colourKey";
import { GROUP_ICONS, isGroupIcon } from "@/store/groups/icons";
import { useTheme } from "@/theme";
import { useGroupPhoto } from "../useGroupPhoto";

/**
 * The entries are compared with `color` as exact strings, so the same colour spelt otherwise, such
 * as in capitals, would leave no swatch checked. They also serve as React keys and must stay
 * distinct.
 */
export const GROUP_COLORS = [
  "#05b875",
  "#8b5cf6",
  "#3b82f6",
  "#ec4899",
  "#f97316",
  "#eab308",
  "#06b6d4",
] as const;

interface LookFieldsProps {
  name: string;
  color: string;
  onColor: (color: string) => void;
  /** An icon, the address of a photo, or nothing. */
  avatar: string | null;
  /**
   * Null comes from the button that removes a photo as well as from the first chip, "G".
   */
  onAvatar: (avatar: string | null) => void;
}

/** Photo or icon, and colour. */
export function LookFields({ name, color, onColor, avatar, onAvatar }: LookFieldsProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The photo hook reports to `onAvatar` too, which is how a new photo pushes out an icon. Its
  // `cropper` has to be rendered with the fields, at the end of the fragment.
  const photo = useGroupPhoto({ title: translate("groups.groupPhoto"), onPhoto: onAvatar });
  // Tells the two uses of `avatar` apart. An icon is drawn as the avatar's name, without photo or
  // seed; any other text goes in as `photoUri`, and then no chip is checked. With null and an
  // empty name the preview gets "G" and the seed "new-group".
  const icon = avatar && isGroupIcon(avatar) ? avatar : null;
  return (
    <>
      <FieldLabel t={t} text={translate("groups.avatarPreviewLabel")} />
      <View style={styles.preview}>
        <Avatar
          t={t}
          size={64}
          name={icon ?? (name || "G")}
          photoUri={icon ? null : avatar}
          color={color}
          seed={icon ? null : name || "new-group"}
        />
        <PhotoButtons
          t={t}
          onChoose={(source) => void photo.choose(source)}
          onRemove={avatar ? () => onAvatar(null) : undefined}
        />
      </View>
      <FieldLabel t={t} text={translate("groups.colorLabel")} />
      <View role="radiogroup" style={styles.colors}>
        {GROUP_COLORS.map((one) => (
          <Pressable
            key={one}
            role="radio"
            aria-checked={one === color}
            aria-label={translate(colourKey(one))}
            onPress={() => onColor(one)}
            style={[styles.ring, one === color && { borderColor: one }]}
          >
            <View style={[styles.swatch, { backgroundColor: one }]}>
              {one === color ? <View style={styles.dot} /> : null}
            </View>
          </Pressable>
        ))}
      </View>
      <FieldLabel t={t} text={translate("groups.iconLabel")} />
      <View role="radiogroup" style={styles.icons}>
        {[null, ...GROUP_ICONS].map((one) => (
          <Pressable
            key={one ?? "none"}
            role="radio"
            aria-checked={one === avatar}
            aria-label={one ?? "G"}
            onPress={() => onAvatar(one)}
            style={[
              styles.chip,
              { backgroundColor: t.surface, borderColor: one === avatar ? t.accent : t.border },
            ]}
          >
            <Text style={[styles.icon, { color: t.text }]}>{one ?? "G"}</Text>
          </Pressable>
        ))}
      </View>
      {photo.cropper}
    </>
  );
}

/**
 * A ring is 48 wide around a swatch of 36, which leaves 6 on either side; the margin of -6 takes
 * that back, so the outer swatches line up with the other fields. The ring's border is transparent
 * rather than absent, so that choosing a colour moves nothing.
 */
const styles = StyleSheet.create({
  preview: { flexDirection: "row", alignItems: "center", gap: 16 },
  colors: { flexDirection: "row", flexWrap: "wrap", marginHorizontal: -6 }, // all fit into 360 dp
  ring: {
    width: 48,
    height: 48,
    borderRadius: 24,
    borderWidth: 2,
    borderColor: "transparent",
    alignItems: "center",
    justifyContent: "center",
  },
  swatch: {
    width: 36,
    height: 36,
    borderRadius: 18,
    alignItems: "center",
    justifyContent: "center",
  },
  dot: { width: 10, height: 10, borderRadius: 5, backgroundColor: "#fff" },
  icons: { flexDirection: "row", flexWrap: "wrap", gap: 8 }, // a swipe from the edge would close the form
  chip: {
    width: 48,
    height: 48,
    borderRadius: 14,
    borderWidth: 2,
    alignItems: "center",
    justifyContent: "center",
  },
  icon: { fontSize: 22 },
});
