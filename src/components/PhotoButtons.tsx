/*
 * Offers the sources of a photo as buttons, and a way to remove the present one. It holds no
 * state: choices go to the parent, which shows or hides the removal by passing `onRemove` or
 * leaving it out.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import type { PhotoSource } from "@/platform/pickers/pickPhoto";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { GhostButton } from "./GhostButton";
import { TOUCH_SIZE } from "./metrics";

interface PhotoButtonsProps {
  t: ThemePalette;
  onChoose: (source: PhotoSource) => void;
  /** Missing while there is no photo. */
  onRemove?: () => void;
}

/** Beside the picture of a person, group or channel that is being chosen. */
export function PhotoButtons({ t, onChoose, onRemove }: PhotoButtonsProps) {
  const { t: translate } = useTranslation();
  // One word serves as key, as argument and as the end of the text's name: "camera" gives
  // `common.camera`. `as const` keeps the two words as literal types.
  return (
    <View style={styles.buttons}>
      {(["gallery", "camera"] as const).map((source) => (
        <GhostButton
          key={source}
          t={t}
          full={false}
          label={translate(`common.${source}`)}
          onPress={() => onChoose(source)}
          style={styles.source}
        />
      ))}
      {onRemove ? (
        <Pressable role="button" onPress={onRemove} style={styles.remove}>
          <AppText t={t} color={t.danger}>
            {translate("common.remove")}
          </AppText>
        </Pressable>
      ) : null}
    </View>
  );
}

/**
 * The buttons wrap where they don't fit beside the picture. The removal is bare text, so it needs
 * the minimum height to be hit easily.
 */
const styles = StyleSheet.create({
  buttons: { flex: 1, flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: 8 },
  source: { paddingHorizontal: 14 },
  remove: { minHeight: TOUCH_SIZE, justifyContent: "center", paddingHorizontal: 8 },
});
