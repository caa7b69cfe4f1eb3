/*
 * Shows how Tor and the relay are doing, the last error and the end of Tor's log, and copies a
 * report of the same to the clipboard. The states come from stores and redraw the page when they
 * change, while the log is polled. Page and report both get their log lines through readLog and
 * their error through useLastError, so what the decoy must not tell is held back in these two
 * places for both.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { Section } from "@/components/Section";
import { APP_VERSION } from "@/config";
import { diagReportText, namesAddress, useConnectionDiag } from "@/net/diagnostics";
import { getTorLog } from "@/net/tor";
import { copyPublicText } from "@/platform/clipboard/copying";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { isDuress } from "@/store/shownData";
import { useShownTorConnection } from "@/store/shownTorConnection";
import { type ThemePalette, useTheme } from "@/theme";

const POLL_MS = 3_000;
const LINES_SHOWN = 12;
const COPIED_MS = 2_500;

/** All that the decoy's log tells, a request's answer too: the rest can name the user's own relay. */
const HARMLESS = /\bBootstrapped\b|^\S+ [A-Z]+: \d{3}$/;

/**
 * In the decoy a line must match HARMLESS and also name no address. For example "12:00:01 GET:
 * 200" passes the pattern, while "12:00:01 GET: timed out" doesn't, as it lacks the three digits
 * at the end. The decoy is looked up at each read, after the log has arrived.
 */
async function readLog(): Promise<string[]> {
  const log = await getTorLog();
  return isDuress() ? log.filter((line) => HARMLESS.test(line) && !namesAddress(line)) : log;
}

function useTorLog(): string[] {
  const [lines, setLines] = useState<string[]>([]);
  useEffect(() => {
    // Clearing the timer stops later polls, but a read that is under way still finishes. This flag
    // keeps its result from being set after the unmount.
    let isOpen = true;
    const read = async () => {
      const log = await readLog();
      if (isOpen) setLines(log);
    };
    // The first read happens at once; the timer alone would leave the log empty for three seconds.
    void read();
    const timer = setInterval(() => void read(), POLL_MS);
    return () => {
      isOpen = false;
      clearInterval(timer);
    };
  }, []);
  return lines;
}

/** It can name the real profile, so the decoy has none. */
function useLastError(): string | null {
  const lastError = useConnectionDiag((s) => s.lastError);
  const isRefused = useIdentity((s) => s.publishStatus === "failed");
  const publishError = useIdentity((s) => s.publishError);
  const isDecoy = usePreferences((s) => s.duressActive);
  // This return has to stay below the store hooks, since React needs the same hooks to be called
  // in each render.
  if (isDecoy) return null;
  // A connection error goes first. The publishing error counts only while the status is "failed",
  // so a text left from an earlier attempt isn't shown.
  return lastError ?? (isRefused ? publishError : null);
}

/** What Tor and the relay connection are doing, and a report of it for support. */
export function Diagnostics() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { tor, relay } = useConnectionDiag();
  const { transport, progress } = useShownTorConnection();
  const lastError = useLastError();
  const log = useTorLog();
  // A count and not a flag, so that each copy changes the effect's dependency and starts the time
  // anew: copies at 0 s and 2 s keep the "copied" label until 4.5 s.
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);

  const copyDiag = async () => {
    // The log is read afresh and goes in whole, whereas the page shows its last 12 lines. The
    // user's own id is looked up at the press and passed as the text to redact, or null if there
    // is no identity.
    const report = diagReportText({
      appVersion: APP_VERSION,
      platform: "android",
      transport,
      progress,
      tor,
      relay,
      lastError,
      torLog: await readLog(),
      redact: useIdentity.getState().identity?.orvelId ?? null,
    });
    // The count rises only once the copy has succeeded. If anything here fails, the button drops
    // the error and its label stays as it was.
    await copyPublicText(report);
    setCopies((before) => before + 1);
  };
  // Looked up by state, with no fallback: a further state of tor or relay needs an entry here or
  // in relayColor.
  const torLook = {
    ready: { text: translate("torConnection.diag.torReady"), color: t.accent },
    failed: { text: translate("torConnection.diag.torFailed"), color: t.danger },
    starting: { text: translate("torConnection.diag.torStarting", { progress }), color: t.textDim },
  }[tor];
  const relayColor = { authenticated: t.accent, connected: t.textDim, down: t.danger }[relay];
  return (
    <>
      <Section t={t} label={translate("torConnection.diag.section")}>
        <View style={styles.rows}>
          <DiagRow
            t={t}
            label={translate("torConnection.diag.tor")}
            value={torLook.text}
            color={torLook.color}
          />
          <DiagRow
            t={t}
            label={translate("torConnection.diag.relay")}
            value={translate(`torConnection.diag.relay_${relay}`)}
            color={relayColor}
          />
          <DiagRow
            t={t}
            mono
            label={translate("torConnection.diag.lastError")}
            value={lastError ?? translate("torConnection.diag.none")}
            color={lastError ? t.danger : t.textDim}
          />
          {log.length > 0 ? (
            <DiagRow
              t={t}
              mono
              label={translate("torConnection.diag.torLog")}
              value={log.slice(-LINES_SHOWN).join("\n")}
              color={t.textDim}
            />
          ) : null}
        </View>
      </Section>
      <View style={styles.report}>
        <AppText t={t} kind="secondary">
          {translate("torConnection.diag.hint")}
        </AppText>
        <GhostButton
          t={t}
          label={translate(copies > 0 ? "torConnection.diag.copied" : "torConnection.diag.copy")}
          onPress={() => void copyDiag().catch(() => {})}
        />
      </View>
    </>
  );
}

interface DiagRowProps {
  t: ThemePalette;
  label: string;
  value: string;
  color: string;
  mono?: boolean;
}

/**
 * The value can be selected by hand, so a single error or log line can be copied without the
 * report.
 */
function DiagRow({ t, label, value, color, mono = false }: DiagRowProps) {
  return (
    <View style={styles.row}>
      <AppText t={t} kind="label">
        {label}
      </AppText>
      <AppText
        t={t}
        selectable
        kind={mono ? "mono" : "body"}
        color={color}
        style={mono && styles.mono}
      >
        {value}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  rows: { gap: 14, padding: 16 },
  row: { gap: 4 },
  mono: { fontSize: 12, lineHeight: 18 },
  report: { gap: 12, marginHorizontal: 16, marginVertical: 10 },
});
