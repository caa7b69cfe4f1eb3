/*
 * Shows the relay in use and lets the user move to another one, or back to the official one. The
 * state lives in useRelayMove; this screen draws its two parts, the check of an address and the
 * move itself, and calls back into the hook. For a typed address, control runs from verify to a
 * check of kind "ok", then through ask to the dialog, and through start to the running move. The
 * way back to the official relay needs no check and begins at ask.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Linking, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { DialogButtons } from "@/components/DialogButtons";
import { DialogCard } from "@/components/DialogCard";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { OverlayModal } from "@/components/OverlayModal";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { shortOnion } from "@/net/relay";
import { type ThemePalette, useTheme } from "@/theme";
import { useLockConfirm } from "../lock/useLockConfirm";
import { CurrentRelay } from "./relay/CurrentRelay";
import { LeftBehindWarning } from "./relay/LeftBehindWarning";
import { RelayQrScanner } from "./relay/RelayQrScanner";
import { selfhostGuideUrl } from "./relay/selfhostGuideUrl";
import { useRelayMove } from "./relay/useRelayMove";
import { SettingsPage } from "./SettingsPage";

/**
 * Kinds of check and move that leave something to read at the end of the page. "verifying",
 * "confirm" and "running" aren't among them, so by themselves they don't make the page scroll.
 * When a check turns "ok", its card makes the content taller while endsWithAnswer is true, and
 * SettingsPage scrolls down to it.
 */
const ANSWERS: ReadonlySet<string> = new Set(["ok", "error", "done"]);

/** Which relay the user lives on, and the way to another one. */
export function RelaySettingsScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  // Both hooks name their result t. The palette keeps that name, as the components take it as a
  // prop, and the translation function goes by translate.
  const { t: translate, i18n } = useTranslation();
  // confirm goes to the move below; element is what the hook gives to be drawn, and stands last on
  // the page.
  const { confirm, element } = useLockConfirm();
  const relay = useRelayMove(confirm);
  // check and move are told apart by kind, and info, code or target belong to certain kinds, so
  // the kind is tested before they are read. The two are independent: an "ok" card can stay on the
  // page while the move has failed.
  const { home, check, move, isBusy, target } = relay;
  const [isScanning, setScanning] = useState(false);
  const say = (key: string) => translate(`relaySettings.${key}`);
  // i18next takes the first key of the list that has a text. A code without one of its own, say
  // "abc", finds nothing under "relaySettings.errors.abc" and falls back to the "unknown" text, so
  // the user doesn't get to see a bare key.
  const reason = (code: string) =>
    translate([`relaySettings.errors.${code}`, "relaySettings.errors.unknown"]);

  // The dialog serves both "confirm" and "running", swapping its buttons for a spinner. A request
  // to close it cancels in "confirm" but does nothing in "running", so a move under way can't be
  // dismissed. ask(null) stands for the official relay, hence the dialog tests whether move has a
  // target at all, not whether it is truthy. In the card, filter(Boolean) drops absent parts: name
  // "a", no version and features x and y give "a  x · y", without a gap for the version.
  return (
    <SettingsPage
      title={say("title")}
      onBack={onBack}
      endsWithAnswer={[check.kind, move.kind].some((kind) => ANSWERS.has(kind))}
    >
      <CurrentRelay home={home} />
      <View style={styles.own}>
        <AppText t={t} kind="label" role="heading" aria-level={2} style={styles.label}>
          {say("ownSection")}
        </AppText>
        <AppText t={t} kind="secondary">
          {say("ownDesc")}
        </AppText>
        <HowTo t={t} language={i18n.language} />
        <TextField
          t={t}
          keyboard="code"
          aria-label={say("ownSection")}
          placeholder={say("onionPlaceholder")}
          {...relay.field}
        />
        <GhostButton
          t={t}
          label={say("scanCta")}
          disabled={isBusy}
          onPress={() => setScanning(true)}
        />
        <PrimaryButton
          t={t}
          label={say(check.kind === "verifying" ? "verifying" : "verify")}
          disabled={() => isBusy || relay.typed() === ""}
          onPress={() => void relay.verify(relay.typed())}
        />
        {check.kind === "error" ? <Failure t={t} text={reason(check.code)} /> : null}
        {check.kind === "ok" ? (
          <Card t={t} style={{ borderColor: t.accent }}>
            <AppText t={t} kind="strong" color={t.accent}>
              {say("verifiedTitle")}
            </AppText>
            <AppText t={t} kind="mono" numberOfLines={3} color={t.textDim}>
              {[
                check.info.name,
                check.info.version && `v${check.info.version}`,
                check.info.features.join(" · "),
              ]
                .filter(Boolean)
                .join("  ")}
            </AppText>
            <PrimaryButton
              t={t}
              label={translate("relaySettings.switchCta", { relay: shortOnion(check.relay.onion) })}
              disabled={!target || isBusy}
              onPress={() => relay.ask(target)}
            />
          </Card>
        ) : null}
        {home.official ? null : (
          <GhostButton
            t={t}
            label={say("backToOfficial")}
            disabled={isBusy}
            onPress={() => relay.ask(null)}
          />
        )}
        {move.kind === "error" ? <Failure t={t} text={reason(move.code)} /> : null}
        {move.kind === "done" ? (
          <AppText t={t} color={t.accent} aria-live="polite">
            {say("done")}
          </AppText>
        ) : null}
      </View>
      <OverlayModal
        visible={move.kind === "confirm" || move.kind === "running"}
        onClose={() => move.kind === "confirm" && relay.cancel()}
      >
        <DialogCard t={t}>
          <AppText t={t} kind="heading">
            {say("confirmTitle")}
          </AppText>
          <AppText t={t} color={t.textDim}>
            {say("consequences")}
          </AppText>
          {"target" in move ? <LeftBehindWarning t={t} target={move.target} /> : null}
          {move.kind === "running" ? (
            <View style={styles.line}>
              <ActivityIndicator color={t.accent} />
              <AppText t={t} kind="secondary" aria-live="polite" style={styles.grow}>
                {say("migrating")}
              </AppText>
            </View>
          ) : (
            <DialogButtons
              t={t}
              label={say("confirmCta")}
              onCancel={relay.cancel}
              onDone={() => void relay.start()}
            />
          )}
        </DialogCard>
      </OverlayModal>
      <RelayQrScanner
        visible={isScanning}
        onClose={() => setScanning(false)}
        onOnion={(onion) => {
          // The first address read ends the scan: the window closes, and the hook takes the
          // address over. This screen keeps no copy of it.
          setScanning(false);
          relay.take(onion);
        }}
      />
      {element}
    </SettingsPage>
  );
}

/**
 * Shared by a failed check and a failed move. The text comes in translated, through reason; the
 * alert role and live region let a screen reader speak it when it appears.
 */
const Failure = ({ t, text }: { t: ThemePalette; text: string }) => (
  <AppText t={t} role="alert" aria-live="polite" color={t.danger}>
    {text}
  </AppText>
);

/**
 * The steps are numbered from the same values that make their keys, so step 2 shows "2." and the
 * text of "relaySettings.howTo2". A fourth step needs both a number in the list and a text under
 * that key.
 */
function HowTo({ t, language }: { t: ThemePalette; language: string }) {
  const { t: translate } = useTranslation();
  // openURL rejects when the phone can't open the address. The empty catch keeps that from
  // becoming an unhandled rejection, and the page stays as it was.
  const open = () => void Linking.openURL(selfhostGuideUrl(language)).catch(() => {});
  return (
    <Card t={t}>
      <AppText t={t} kind="strong">
        {translate("relaySettings.howToTitle")}
      </AppText>
      {[1, 2, 3].map((step) => (
        <View key={step} style={styles.line}>
          <AppText t={t} kind="mono" color={t.accent}>{`${step}.`}</AppText>
          <AppText t={t} kind="secondary" style={styles.grow}>
            {translate(`relaySettings.howTo${step}`)}
          </AppText>
        </View>
      ))}
      <Pressable
        role="link"
        accessibilityHint={translate("relaySettings.guideHint")}
        onPress={open}
        style={[styles.line, styles.link]}
      >
        <AppText t={t} color={t.accent} style={styles.shrink}>
          {translate("relaySettings.guideCta")}
        </AppText>
        <Icon name="ExternalLink" size={16} color={t.accent} />
      </Pressable>
    </Card>
  );
}

/**
 * In a row, grow gives the text all the width left, so that it wraps beside its number or spinner.
 * shrink lets the link's label give way without stretching, which keeps the icon right after it.
 * The link's minimum height of 44 leaves enough room for a finger.
 */
const styles = StyleSheet.create({
  label: { marginHorizontal: 4 }, // as over the card above
  own: { gap: 14, paddingHorizontal: 16, paddingTop: 14 },
  line: { flexDirection: "row", gap: 10 },
  link: { minHeight: 44, alignItems: "center" },
  grow: { flex: 1 },
  shrink: { flexShrink: 1 },
});
