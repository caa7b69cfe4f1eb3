/*
 * Tells that something couldn't be loaded and why, and offers another try. It keeps no state: the
 * caller gives the reason and isRetrying, and acts on onRetry. During a retry the spinner replaces
 * the button, so it can't be tapped twice.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import type { ThemePalette } from "@/theme";
import { channelReasonOf } from "../alerts";

interface LoadTroubleProps {
  t: ThemePalette;
  /** What went wrong, as the store tells it. */
  trouble: string;
  isRetrying: boolean;
  onRetry: () => void;
}

/** Stands where something is missing that couldn't be loaded. */
export function LoadTrouble({ t, trouble, isRetrying, onRetry }: LoadTroubleProps) {
  const { t: translate } = useTranslation();
  // The polite live region lets a screen reader tell of a changed reason without cutting in.
  return (
    <View style={styles.box}>
      <AppText t={t} role="status" aria-live="polite" color={t.textDim} style={styles.text}>
        {`${translate("channels.notLoaded")} ${channelReasonOf(trouble)}`}
      </AppText>
      {isRetrying ? (
        <ActivityIndicator color={t.accent} style={styles.button} />
      ) : (
        <Pressable role="button" onPress={onRetry} style={styles.button}>
          <AppText t={t} kind="strong" color={t.accent}>
            {translate("channels.tryAgain")}
          </AppText>
        </Pressable>
      )}
    </View>
  );
}

/**
 * Spinner and button share a style, so the minimum height stays when one replaces the other.
 */
const styles = StyleSheet.create({
  box: { alignItems: "center", paddingHorizontal: 24, paddingVertical: 12 },
  text: { textAlign: "center" },
  button: { minHeight: 48, justifyContent: "center", paddingHorizontal: 16 },
});
