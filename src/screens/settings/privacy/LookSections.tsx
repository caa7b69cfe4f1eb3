/*
 * Two sections in which the user picks the colour mode and the language. Neither keeps state of
 * its own: the selected segment is read from the theme or locale hook, and a press goes back
 * through that hook's setter.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Section } from "@/components/Section";
import { Segments } from "@/components/Segments";
import { SUPPORTED_LOCALES, useLocale } from "@/i18n";
import { LANGUAGES } from "@/i18n/languages";
import { useTheme } from "@/theme";

export function AppearanceSection() {
  // Two flags are folded into three choices, and `autoMode` wins: with both it and `dark` true,
  // "auto" is selected. A press on light or dark calls `setDark` alone, so ending the automatic
  // mode is left to that setter.
  const { t, dark, autoMode, setDark, setAutoMode } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Section t={t} label={translate("privacy.appearanceSection")}>
      <View style={styles.body}>
        <Segments
          t={t}
          label={translate("privacy.appearanceSection")}
          choices={[
            { value: "light", label: translate("privacy.modeLight") },
            { value: "auto", label: translate("privacy.modeAuto") },
            { value: "dark", label: translate("privacy.modeDark") },
          ]}
          value={autoMode ? "auto" : dark ? "dark" : "light"}
          onChange={(mode) => (mode === "auto" ? setAutoMode(true) : setDark(mode === "dark"))}
        />
        <AppText t={t} kind="secondary">
          {translate("privacy.modeDesc")}
        </AppText>
      </View>
    </Section>
  );
}

export function LanguageSection() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // A supported locale needs an entry in `LANGUAGES`, or reading its `nameKey` throws while
  // rendering. The change isn't awaited; the selection moves once `locale` does.
  const { locale, setLocale } = useLocale();
  return (
    <Section t={t} label={translate("settings.language")}>
      <View style={styles.body}>
        <Segments
          t={t}
          label={translate("settings.language")}
          choices={SUPPORTED_LOCALES.map((value) => ({
            value,
            label: translate(LANGUAGES[value].nameKey),
          }))}
          value={locale}
          onChange={(next) => void setLocale(next)}
        />
      </View>
    </Section>
  );
}

const styles = StyleSheet.create({ body: { gap: 12, padding: 16 } });
