/*
 * Lets the user pick after how long the messages of a chat disappear. The message store holds the
 * valid timer; the screen adds only the choice that is still being stored, which is shown in its
 * place meanwhile. Once storing has ended, well or badly, that choice is dropped and the store's
 * value shows again. An alert reports the outcome either way.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { RadioRow } from "@/components/RadioRow";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useMessages } from "@/store/messages";
import { useTheme } from "@/theme";
import { labelOf, TIMERS, type Timer, timerOf } from "./disappearing";

interface EphemeralScreenProps {
  chatId: string;
  onBack: () => void;
}

/** After how long the messages of one chat disappear. */
export function EphemeralScreen({ chatId, onBack }: EphemeralScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The rows below are compared by identity (timer === selected), so one is marked only if timerOf
  // yields the very object that TIMERS holds.
  const stored = useMessages((s) => timerOf(s.getEphemeralTimer(chatId)));
  /** On its way to the storage. */
  const [chosen, setChosen] = useState<Timer | null>(null);
  // A tapped row is marked at once, without waiting for the storage. With 24 hours stored and 30
  // seconds tapped, 30 seconds shows until storing ends; if that fails, 24 hours is back.
  const selected = chosen ?? stored;

  const choose = async (timer: Timer) => {
    setChosen(timer);
    try {
      await useMessages.getState().setChatEphemeralTimer(chatId, timer.seconds);
      // Reached only after the store's promise has resolved, so nothing is confirmed that isn't
      // stored. A timer of 0 seconds means off and gets the other text.
      themedAlert(
        translate("ephemeral.alertTitle"),
        timer.seconds > 0
          ? translate("ephemeral.alertEnabled", { label: translate(labelOf(timer)) })
          : translate("ephemeral.alertDisabled"),
      );
    } catch (error) {
      // The error ends here instead of being rethrown, so the line after the block runs in this
      // case too and the failed choice doesn't stay marked.
      themedAlert(translate("common.error"), reasonOf(error));
    }
    // Clears the choice only if it is still this one. If the user taps A and then B while A is
    // being stored, the end of A finds B as the latest and leaves it marked; B's own end clears
    // it.
    setChosen((latest) => (latest === timer ? null : latest));
  };

  return (
    <Page t={t} title={translate("ephemeral.title")} onBack={onBack}>
      <View style={styles.header}>
        <View style={[styles.disc, { backgroundColor: t.surface2 }]}>
          <Icon name="Timer" size={32} color={t.accent} />
        </View>
        <AppText t={t} kind="heading" style={styles.centred}>
          {translate("ephemeral.title")}
        </AppText>
        <AppText t={t} kind="secondary" style={styles.centred}>
          {translate("ephemeral.desc")}
        </AppText>
      </View>
      <Card t={t} style={styles.choices}>
        <View role="radiogroup" aria-label={translate("ephemeral.title")}>
          {TIMERS.map((timer) => (
            <RadioRow
              key={timer.name}
              t={t}
              isTinted
              noBorder={timer === TIMERS.at(-1)}
              label={translate(labelOf(timer))}
              sub={translate(`ephemeral.${timer.name}Desc`)}
              isSelected={timer === selected}
              onPress={() => void choose(timer)}
            />
          ))}
        </View>
      </Card>
    </Page>
  );
}

const styles = StyleSheet.create({
  header: { alignItems: "center", gap: 8, paddingVertical: 8 },
  disc: { width: 64, height: 64, borderRadius: 32, alignItems: "center", justifyContent: "center" },
  centred: { textAlign: "center" },
  choices: { padding: 0, overflow: "hidden" },
});
