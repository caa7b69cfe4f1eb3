/*
 * Shows a spinner with a line of text, but only after it has been mounted for a second. The wait
 * starts at mounting, so the caller should mount it when loading begins and take it away when that
 * ends.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import type { ThemePalette } from "@/theme";

/** Most loads end before anybody could read of them. */
const SHOW_AFTER_MS = 1_000;

/** Stands where the posts will come. */
export function LoadingNote({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLong(true), SHOW_AFTER_MS);
    // If the posts come sooner, the timer goes with the note and never sets its state.
    return () => clearTimeout(timer);
  }, []);
  return isLong ? (
    <View role="status" style={styles.note}>
      <ActivityIndicator size="small" color={t.accent} />
      <AppText t={t} color={t.textDim}>
        {translate("channels.loadingPosts")}
      </AppText>
    </View>
  ) : null;
}

const styles = StyleSheet.create({
  note: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
    minHeight: 48,
  },
});
