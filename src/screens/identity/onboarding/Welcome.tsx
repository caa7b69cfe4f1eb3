/*
 * Greets somebody who has no identity here yet and offers to make one or to restore one. Theme and
 * language can be changed before that choice. The page holds no state: the theme, the locale and
 * dbReady decide what it shows, and the two ways on are callbacks of the caller.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { IconButton } from "@/components/IconButton";
import { TOUCH_SIZE } from "@/components/metrics";
import { OrvelMark } from "@/components/OrvelMark";
import { OrvelWord } from "@/components/OrvelWord";
import { PrimaryButton } from "@/components/PrimaryButton";
import { SUPPORTED_LOCALES, useLocale } from "@/i18n";
import { useTheme } from "@/theme";
import { Stage } from "./Stage";

interface WelcomeProps {
  /**
   * While false, a spinner row is shown and only the generate button is disabled. Restoring can be
   * pressed all the same.
   */
  dbReady: boolean;
  onGenerate: () => void;
  onRestore: () => void;
}

export function Welcome({ dbReady, onGenerate, onRestore }: WelcomeProps) {
  // The icon and its label name the theme that a press leads to, not the present one: a sun while
  // it is dark, a moon while it is light.
  const { t, dark, toggle } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Stage
      buttons={
        <>
          <PrimaryButton
            t={t}
            label={translate("onboarding.generateBtn")}
            onPress={onGenerate}
            disabled={!dbReady}
          />
          <GhostButton t={t} label={translate("onboarding.restoreBtn")} onPress={onRestore} />
          <AppText t={t} kind="label" style={styles.footer}>
            {translate("onboarding.footer")}
          </AppText>
        </>
      }
    >
      <View style={styles.choices}>
        <IconButton
          t={t}
          icon={dark ? "Sun" : "Moon"}
          label={translate(dark ? "onboarding.switchLight" : "onboarding.switchDark")}
          onPress={toggle}
        />
        <LanguageButton />
      </View>
      <View style={styles.greeting}>
        <View style={styles.brand}>
          <OrvelMark t={t} size={56} />
          <OrvelWord t={t} size={30} />
        </View>
        <AppText t={t} kind="title" aria-live="polite" style={styles.tagline}>
          {translate("onboarding.tagline")}
        </AppText>
        <AppText t={t} color={t.textDim}>
          {translate("onboarding.lead")}
        </AppText>
        {dbReady ? null : (
          <View style={styles.opening}>
            <ActivityIndicator size="small" color={t.accent} />
            <AppText t={t} kind="secondary">
              {translate("onboarding.dbInitializing")}
            </AppText>
          </View>
        )}
      </View>
    </Stage>
  );
}

/**
 * Goes through the supported languages in a ring, one for each press. The label is built from the
 * same list as the step, with the present language first, so the second one written is the one
 * that comes next.
 */
function LanguageButton() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { locale, setLocale } = useLocale();
  const place = SUPPORTED_LOCALES.indexOf(locale);
  // The list is turned to begin just after the present language. With a, b and c supported and b
  // chosen, place is 1: slice(2) gives c and slice(0, 1) gives a, so a press leads to c and the
  // label reads B | C | A. With a single language the list is empty, and the press falls back to
  // "en".
  const others = [...SUPPORTED_LOCALES.slice(place + 1), ...SUPPORTED_LOCALES.slice(0, place)];
  return (
    <Pressable
      role="button"
      aria-label={translate("onboarding.langToggle")}
      onPress={() => void setLocale(others[0] ?? "en")}
      style={[styles.language, { borderColor: t.borderStrong }]}
    >
      <AppText t={t} kind="label" color={t.text}>
        {[locale, ...others].join(" | ").toUpperCase()}
      </AppText>
    </Pressable>
  );
}

/**
 * The language button has half of TOUCH_SIZE as its radius, which makes its ends half circles at
 * its least height. The greeting grows to fill the page and centres its content, while the choices
 * stay at the top.
 */
const styles = StyleSheet.create({
  choices: { flexDirection: "row", justifyContent: "flex-end", alignItems: "center", gap: 8 },
  language: {
    minHeight: TOUCH_SIZE,
    justifyContent: "center",
    paddingHorizontal: 16,
    borderWidth: 1,
    borderRadius: TOUCH_SIZE / 2,
  },
  greeting: { flexGrow: 1, justifyContent: "center", gap: 16 },
  brand: { flexDirection: "row", alignItems: "center", gap: 14, marginBottom: 12 },
  tagline: { fontSize: 30, lineHeight: 36 },
  opening: { flexDirection: "row", alignItems: "center", gap: 10 },
  footer: { textAlign: "center", fontSize: 10 },
});
