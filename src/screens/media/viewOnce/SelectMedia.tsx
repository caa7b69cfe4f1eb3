/*
 * Offers a tile each for photo, audio and video and passes a tap to the matching callback from the
 * props. The component keeps no state and doesn't navigate by itself, so the caller decides what
 * follows a choice. Its texts come from translation keys and its colours from the palette.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { Page } from "@/components/Page";
import type { ThemePalette } from "@/theme";

interface SelectMediaProps {
  t: ThemePalette;
  onBack: () => void;
  onPhoto: () => void;
  onAudio: () => void;
  onVideo: () => void;
}

export function SelectMedia({ t, onBack, onPhoto, onAudio, onVideo }: SelectMediaProps) {
  // The palette already has the name `t` here, so the translation function gets another one.
  const { t: translate } = useTranslation();
  // `key` serves twice, as the React key and as the translation key of the label, so it has to be
  // unique in the list.
  const tiles: { key: string; icon: IconName; onPress: () => void }[] = [
    { key: "viewOnce.mediaPhoto", icon: "Image", onPress: onPhoto },
    { key: "viewOnce.mediaAudio", icon: "Mic", onPress: onAudio },
    { key: "viewOnce.mediaVideo", icon: "Video", onPress: onVideo },
  ];
  // In a tile's style list the later entry wins: the pressed background has to stay behind the
  // normal one.
  return (
    <Page t={t} title={translate("viewOnce.title")} onBack={onBack}>
      <AppText t={t} kind="title">
        {translate("viewOnce.sendEphemeral")}
      </AppText>
      <AppText t={t} color={t.textDim}>
        {translate("viewOnce.sendEphemeralDesc")}
      </AppText>
      <AppText t={t} kind="label" style={styles.label}>
        {translate("viewOnce.selectMedia")}
      </AppText>
      <View style={styles.tiles}>
        {tiles.map(({ key, icon, onPress }) => (
          <Pressable
            key={key}
            role="button"
            onPress={onPress}
            style={({ pressed }) => [
              styles.tile,
              { backgroundColor: t.surface, borderColor: t.borderStrong, borderRadius: t.radius },
              pressed && { backgroundColor: t.surface2 },
            ]}
          >
            <Icon name={icon} size={28} color={t.accent} />
            <AppText t={t} kind="label" color={t.text}>
              {translate(key)}
            </AppText>
          </Pressable>
        ))}
      </View>
      {["viewOnce.bullet1", "viewOnce.bullet2", "viewOnce.bullet3"].map((key) => (
        <View key={key} style={styles.bullet}>
          <Icon name="Check" size={16} color={t.accent} />
          <AppText t={t} kind="secondary" style={styles.text}>
            {translate(key)}
          </AppText>
        </View>
      ))}
    </Page>
  );
}

/**
 * `flex: 1` gives the tiles equal widths whatever their labels are, and makes a long bullet text
 * wrap beside its check mark.
 */
const styles = StyleSheet.create({
  label: { marginTop: 8 },
  tiles: { flexDirection: "row", gap: 10, marginBottom: 8 },
  tile: {
    flex: 1,
    minHeight: 104,
    alignItems: "center",
    justifyContent: "center",
    gap: 10,
    borderWidth: 1,
  },
  bullet: { flexDirection: "row", gap: 10 },
  text: { flex: 1 },
});
