/*
 * Shows which relay is the user's home, since when, and the previous one with its end date if
 * there is one. It keeps no state and follows no store, so a move becomes visible when the caller
 * passes a new summary.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Section } from "@/components/Section";
import { writtenTime } from "@/i18n/writtenTime";
import type { HomeRelaySummary } from "@/net/homeRelay";
import { shortOnion } from "@/net/relay";
import { useTheme } from "@/theme";

const dateOf = (time: number): string =>
  writtenTime(time, { year: "numeric", month: "short", day: "numeric" });

/** Where the user lives now. */
export function CurrentRelay({ home }: { home: HomeRelaySummary }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // A `since` of 0 means that no date is known, and its line is left out; it would otherwise be
  // written as a day around the start of 1970. The address appears for the user's own relay alone,
  // and a previous relay without an onion is named as the official one.
  const { official, onion, since, previous } = home;
  return (
    <Section t={t} label={translate("relaySettings.currentSection")}>
      <View style={styles.card}>
        <Icon name="Globe" size={24} color={t.accent} />
        <View style={styles.texts}>
          <AppText t={t} kind="strong">
            {translate(official ? "relaySettings.officialRelay" : "relaySettings.ownRelay")}
          </AppText>
          {official || !onion ? null : (
            <AppText t={t} kind="mono" selectable color={t.textDim} style={styles.onion}>
              {onion}
            </AppText>
          )}
          {since > 0 ? (
            <AppText t={t} kind="secondary">
              {translate("relaySettings.since", { date: dateOf(since) })}
            </AppText>
          ) : null}
          {previous ? (
            <AppText t={t} kind="secondary" color={t.warn}>
              {translate("relaySettings.previousUntil", {
                relay: previous.onion
                  ? shortOnion(previous.onion)
                  : translate("relaySettings.officialRelay"),
                date: dateOf(previous.until),
              })}
            </AppText>
          ) : null}
        </View>
      </View>
    </Section>
  );
}

/**
 * On the web a flex child doesn't get narrower than its longest word unless `minWidth` is 0, and a
 * full onion address is a single word of 62 characters.
 */
const styles = StyleSheet.create({
  card: { flexDirection: "row", gap: 14, padding: 16 },
  texts: { flex: 1, minWidth: 0, gap: 4 },
  onion: { fontSize: 12, lineHeight: 17 },
});
