/*
 * Lets the user choose how Tor connects and applies the choice, while a status section shows the
 * connection as it stands. The mode and the bridge text are a draft kept in this screen, begun
 * from the stored settings and handed to chooseTorConnection by the apply button. Its answer is
 * kept as result and shown below the button until the draft changes or is applied again. Status
 * reads the shared connection itself, so it follows the real state and not the draft.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { PrimaryButton } from "@/components/PrimaryButton";
import { RadioRow } from "@/components/RadioRow";
import { Section } from "@/components/Section";
import { TextField } from "@/components/TextField";
import { useMounted } from "@/components/useMounted";
import { useWriting } from "@/components/useWriting";
import { CONNECTION_MODES, type ConnectionMode } from "@/net/bridges";
import { isTorBarred, type SetTorConnectionResult as Result } from "@/net/torSettings";
import { chooseTorConnection, useShownTorConnection } from "@/store/shownTorConnection";
import { useTheme } from "@/theme";
import { SettingsPage } from "./SettingsPage";
import { Diagnostics } from "./tor/Diagnostics";

/**
 * Shown as a placeholder only, to give the shape of a bridge line. Its address is from a range
 * reserved for documentation.
 */
const BRIDGE_EXAMPLE = "obfs4 192.0.2.1:443 FINGERPRINT cert=… iat-mode=0";

/** Those that need no bridge. */
const PLAIN_MODES: readonly ConnectionMode[] = ["auto", "direct"];

/** How Tor reaches its network, and how that goes. */
export function TorConnectionScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bridgesAvailable, mode: storedMode, custom } = useShownTorConnection();
  // The stored mode counts for the first render alone. If the store changes later, the user's
  // choice on this page stays as it is.
  const [mode, setMode] = useState(storedMode);
  // One bridge on each line: a stored list of "a" and "b" opens as two lines of text, and an empty
  // list as an empty field.
  const bridges = useWriting(custom.join("\n"));
  const [isApplying, setApplying] = useState(false);
  const [result, setResult] = useState<Result | null>(null);
  const isMounted = useMounted();

  // The button is disabled from here until the answer is in, so a second press can't start another
  // run beside this one.
  const apply = async () => {
    setApplying(true);
    // Takes the former answer away at once, so it isn't read as the answer to this run.
    setResult(null);
    // The text goes along in custom mode alone; for other modes null is passed, even if something
    // is typed. A rejected call is turned into an ordinary failed result, which ResultLine shows
    // with the general "invalid" text. The lines below therefore run after a failure too, and the
    // button doesn't stay stuck on "applying".
    const answer = await chooseTorConnection(
      mode,
      mode === "custom" ? bridges.current() : null,
    ).catch((): Result => ({ ok: false, error: "invalid_mode" }));
    // The user may have left the page during the wait, and then there is no state left to set.
    if (!isMounted.current) return;
    setResult(answer);
    setApplying(false);
  };
  // Edits of the mode and of the bridges go through here: an answer on show belongs to the draft
  // that was applied, so it goes as soon as the draft differs.
  const change = (next: () => void) => {
    next();
    setResult(null);
  };
  // Where bridges aren't available, just the modes that do without them are offered. The last row
  // offered drops its border, so with the plain modes that is "direct".
  const modes = bridgesAvailable ? CONNECTION_MODES : PLAIN_MODES;
  // In the bridge field, onChange has to come after the spread of bridges.field. It replaces the
  // field's own handler and calls it inside change; placed before the spread, it would be
  // overwritten, and typing would leave an old answer standing.
  return (
    <SettingsPage title={translate("torConnection.title")} onBack={onBack}>
      <AppText t={t} kind="secondary" style={styles.text}>
        {translate("torConnection.intro")}
      </AppText>
      <Status />
      <Section t={t} label={translate("torConnection.modeSection")}>
        <View role="radiogroup" aria-label={translate("torConnection.modeSection")}>
          {modes.map((offered) => (
            <RadioRow
              key={offered}
              t={t}
              noBorder={offered === modes.at(-1)}
              label={translate(`torConnection.mode.${offered}`)}
              sub={translate(`torConnection.modeSub.${offered}`)}
              isSelected={offered === mode}
              onPress={() => change(() => setMode(offered))}
            />
          ))}
        </View>
      </Section>
      {mode === "custom" ? (
        <Section t={t} label={translate("torConnection.customSection")}>
          <View style={styles.custom}>
            <AppText t={t} kind="secondary">
              {translate("torConnection.customHelp")}
            </AppText>
            <TextField
              t={t}
              multiline
              rows={4}
              keyboard="code"
              {...bridges.field}
              onChange={(text) => change(() => bridges.field.onChange(text))}
              placeholder={BRIDGE_EXAMPLE}
              aria-label={translate("torConnection.customSection")}
            />
          </View>
        </Section>
      ) : null}
      <View style={styles.apply}>
        <PrimaryButton
          t={t}
          disabled={isApplying}
          label={translate(isApplying ? "torConnection.applying" : "torConnection.apply")}
          onPress={() => void apply()}
        />
        {result ? <ResultLine result={result} isCustom={mode === "custom"} /> : null}
      </View>
      <Diagnostics />
    </SettingsPage>
  );
}

/**
 * Takes no props and reads the shared connection, so progress can redraw this section by itself.
 */
function Status() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const connection = useShownTorConnection();
  const { transport, progress, error } = connection;
  const isBarred = isTorBarred(connection); // though Tor may run on as before
  // Full progress isn't enough: a barred connection counts as not connected even at 100.
  const isConnected = progress >= 100 && !isBarred;
  // Seen only while not connected. At progress 45 the line reads "45%"; if barred, it gives the
  // failure text whatever the progress. An error colours the line as danger, but not once
  // connected.
  const state = isBarred ? translate("torConnection.diag.torFailed") : `${progress}%`;
  return (
    <Section t={t} label={translate("torConnection.nowSection")}>
      <View style={styles.status}>
        <Icon name="Shield" size={28} color={isConnected ? t.accent : t.textDim} />
        <View style={styles.statusTexts}>
          <AppText t={t} kind="strong">
            {translate(`torConnection.transport.${transport}`)}
          </AppText>
          <AppText t={t} kind="secondary" color={error && !isConnected ? t.danger : t.textDim}>
            {isConnected ? translate("torConnection.connected") : state}
          </AppText>
        </View>
      </View>
    </Section>
  );
}

/**
 * isCustom tells whether the count of rejected bridges is worth showing, as the other modes send
 * no bridges.
 */
function ResultLine({ result, isCustom }: { result: Result; isCustom: boolean }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const text = () => {
    if (!result.ok) {
      // An input without a single valid bridge gets a text of its own; the other errors share one.
      const isEmpty = result.error === "no_valid_bridges";
      return translate(isEmpty ? "torConnection.noValidBridges" : "torConnection.invalid");
    }
    const applied = translate("torConnection.applied");
    // With 2 rejected in custom mode, the text is "applied" followed by the sentence for 2; with
    // 0, or in another mode, "applied" stands alone.
    if (!isCustom || result.rejected === 0) return applied;
    // i18next picks the plural form by count, while n is there for the text to show.
    return `${applied} ${translate("torConnection.someRejected", { n: result.rejected, count: result.rejected })}`;
  };
  return (
    <AppText
      t={t}
      kind="secondary"
      role="status"
      aria-live="polite"
      color={result.ok ? t.accent : t.danger}
      style={styles.centred}
    >
      {text()}
    </AppText>
  );
}

const styles = StyleSheet.create({
  text: { marginHorizontal: 20, marginVertical: 8 },
  custom: { gap: 12, padding: 16 },
  apply: { gap: 10, marginHorizontal: 16, marginVertical: 10 },
  centred: { textAlign: "center" },
  status: { flexDirection: "row", alignItems: "center", gap: 14, padding: 16 },
  statusTexts: { flex: 1, gap: 2 },
});
