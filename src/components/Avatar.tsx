/*
 * Draws a disc and, inside it, a photo, a group icon, an identicon or an initial, as `avatarForm`
 * decides. The outer component settles size and background; the inner one picks an ink that can be
 * read on them.
 */
import { memo } from "react";
import { StyleSheet, Text, View } from "react-native";
import { PERSON_MAX_PIXELS } from "@/platform/pictures/pictureSize";
import type { ThemePalette } from "@/theme";
import { type AvatarForm, avatarForm } from "./avatarForm";
import { Icon } from "./Icon";
import { Identicon } from "./Identicon";
import { Picture } from "./Picture";

interface AvatarProps {
  t: ThemePalette;
  name?: string | null;
  color?: string | null;
  size?: number;
  photoUri?: string | null;
  group?: boolean;
  seed?: string | null;
}

/** The round picture of a person, group or channel. It always stands beside the name. */
export const Avatar = memo(function Avatar({
  t,
  name,
  color,
  size = 44,
  photoUri,
  group,
  seed,
}: AvatarProps) {
  const form = avatarForm({ name, photoUri, group, seed });
  // A colour equal to the neutral surface counts as none, so the ink falls back to the accent.
  const tint = color && color !== t.surface2 ? color : undefined;
  // An identicon gets the tint for its own drawing, so the disc behind it stays neutral.
  const background = form.kind === "identicon" ? t.surface2 : (tint ?? t.surface2);
  return (
    <View
      aria-hidden
      style={[
        styles.disc,
        { width: size, height: size, borderRadius: size / 2, backgroundColor: background },
      ]}
    >
      <AvatarContent form={form} t={t} size={size} tint={tint} />
    </View>
  );
});

interface AvatarContentProps {
  t: ThemePalette;
  form: AvatarForm;
  size: number;
  tint: string | undefined;
}

function AvatarContent({ t, form, size, tint }: AvatarContentProps) {
  const ink = tint ? inkOn(tint) : t.accent;
  switch (form.kind) {
    case "photo":
      return (
        <Picture
          uri={form.uri}
          maxPixels={PERSON_MAX_PIXELS}
          style={{ width: size, height: size }}
        />
      );
    case "group":
      return <Icon name="Users" size={size / 2} color={ink} />;
    case "identicon":
      return <Identicon seed={form.seed} size={size} color={tint} />;
    // Sized by the disc and not by the system's font scale, which would push the letter out of it:
    // 44 gives about 18.5.
    case "initial":
      return (
        <Text
          allowFontScaling={false}
          style={{
            color: ink,
            fontSize: size * 0.42,
            fontFamily: form.system ? undefined : t.fontDisplay,
          }}
        >
          {form.text}
        </Text>
      );
  }
}

/** People choose bright colours, too: white letters can't be read on them. */
function inkOn(color: string): string {
  // Reads pairs of hex digits, as in "#rrggbb"; a missing part counts as 0.
  const [red = 0, green = 0, blue = 0] = (color.match(/[\da-f]{2}/gi) ?? []).map((part) =>
    Number.parseInt(part, 16),
  );
  // Weighs the parts by how bright they look to the eye. "#ffcc00" gives about 196 and gets dark
  // ink, "#3366cc" about 98 and gets white.
  return 0.299 * red + 0.587 * green + 0.114 * blue > 160 ? "#06231a" : "#ffffff";
}

const styles = StyleSheet.create({
  disc: { alignItems: "center", justifyContent: "center", overflow: "hidden" },
});
