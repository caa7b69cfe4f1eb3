/*
 * Shows what a backup would hold, starts one, and restores the profile from a file or from a typed
 * phrase. The screen keeps only the state of the phrase panel; useBackupWork holds the dialog, the
 * busy flag and the time of the last backup, and its functions do the work the buttons ask for.
 * Creating passes through the lock confirmation and opens the passphrase dialog, whose answer goes
 * back to work.confirm. A phrase takes its own way through work.restorePhrase and doesn't open
 * that dialog from here. On the first run only the ways to restore are offered.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { DialogCard } from "@/components/DialogCard";
import { GhostButton } from "@/components/GhostButton";
import { OverlayModal } from "@/components/OverlayModal";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { Stat } from "@/components/Stat";
import { themedAlert } from "@/components/themedAlert";
import { useAcquaintances } from "@/components/useAcquaintances";
import { useWriting } from "@/components/useWriting";
import { useChannels } from "@/store/channels";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { MINUTE_MS } from "@/utils/durations";
import { useLockConfirm } from "../lock/useLockConfirm";
import { PassphraseForm } from "./backup/PassphraseForm";
import { PhraseImport } from "./backup/PhraseImport";
import { RecoveryPhrase } from "./backup/RecoveryPhrase";
import { useBackupWork } from "./backup/useBackupWork";

/**
 * The presence of onRestored doubles as the switch for the first run, so a caller that passes it
 * also loses the summary, the recovery phrase and the create button.
 */
interface BackupScreenProps {
  onBack: () => void;
  /** Of the first run: leads into the app. */
  onRestored?: () => void;
}

/** Carries the profile to another phone, and back. */
export function BackupScreen({ onBack, onRestored }: BackupScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const work = useBackupWork(onBack, onRestored);
  const { asOwner, element } = useLockConfirm();
  const [hasPhrasePanel, setPhrasePanel] = useState(false);
  const phrase = useWriting();

  // The identity is read at the moment of the press, not subscribed to. It is checked before
  // asOwner, so nobody is asked to confirm the lock only to learn that there is nothing to back
  // up.
  const create = () => {
    if (useIdentity.getState().identity) void asOwner(() => work.open({ mode: "backup" }));
    else themedAlert(translate("backup.noIdentity"), translate("backup.generateFirst"));
  };
  const importPhrase = async () => {
    // A falsy result leaves both the panel and the written phrase in place, so that a mistyped
    // word can be corrected without writing everything anew.
    if (!(await work.restorePhrase(phrase.current()))) return;
    // After a successful restore the phrase is emptied as well as hidden, since the writing
    // belongs to this screen and would outlive the panel.
    phrase.write("");
    setPhrasePanel(false);
  };
  const phrasePanel = hasPhrasePanel ? (
    <PhraseImport
      field={phrase.field}
      onImport={() => void importPhrase()}
      onCancel={() => setPhrasePanel(false)}
    />
  ) : null;
  // The button that opens the phrase panel gives way while the panel is open; the choice of a file
  // stays available beside it.
  const restoreButtons = (
    <>
      <GhostButton
        t={t}
        label={translate("backup.restoreFileBtn")}
        onPress={() => void work.pickFile()}
      />
      {hasPhrasePanel ? null : (
        <GhostButton
          t={t}
          label={translate("backup.restorePhraseBtn")}
          onPress={() => setPhrasePanel(true)}
        />
      )}
    </>
  );
  const isFirstRun = onRestored !== undefined; // nothing is there to be backed up
  // The overlay is up while work runs or a dialog is set, so work without a dialog shows the
  // spinner alone. While working, onClose does nothing, which keeps the overlay from being
  // dismissed halfway. The form is then hidden by style and not unmounted, so whatever state it
  // holds is still there if the dialog remains after the work.
  return (
    <Page t={t} title={translate("backup.title")} onBack={onBack}>
      {isFirstRun ? null : (
        <>
          <Summary lastAt={work.lastAt} />
          <RecoveryPhrase />
        </>
      )}
      {phrasePanel}
      {isFirstRun ? null : (
        <PrimaryButton t={t} label={translate("backup.createBtn")} onPress={create} />
      )}
      {restoreButtons}
      {element}
      <OverlayModal
        visible={work.isWorking || work.dialog !== null}
        onClose={work.isWorking ? () => {} : work.close}
      >
        <DialogCard t={t}>
          {work.isWorking ? (
            <View style={styles.working}>
              <ActivityIndicator color={t.accent} />
              <AppText t={t} aria-live="polite">
                {translate("backup.working")}
              </AppText>
            </View>
          ) : null}
          {work.dialog ? (
            <View style={[styles.form, work.isWorking && styles.hidden]}>
              <PassphraseForm
                mode={work.dialog.mode}
                onCancel={work.close}
                onConfirm={(passphrase) => void work.confirm(passphrase)}
              />
            </View>
          ) : null}
        </DialogCard>
      </OverlayModal>
    </Page>
  );
}

function Summary({ lastAt }: { lastAt: number | null }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const contacts = useAcquaintances().length;
  const groups = useGroups((s) => s.groups.length);
  const hasOwnChannels = useChannels((s) => s.subscribed.some(({ owned }) => owned));
  const hasOtherProfiles = useIdentity((s) => s.slotsList.length > 1);
  // A null lastAt passes through and reads as no backup yet. Otherwise whole minutes are counted,
  // with 1 as the least: 30 seconds give a floor of 0, lifted to 1, and 150 seconds give 2.
  // Without that minimum a fresh backup would count as 0, which is falsy, and be shown as none.
  const minutes = lastAt && Math.max(1, Math.floor((Date.now() - lastAt) / MINUTE_MS));
  return (
    <Card t={t}>
      <View style={styles.status}>
        <AppText t={t} kind="label" color={minutes ? t.accent : t.warn}>
          {minutes
            ? translate("backup.activeMinAgo", { count: minutes })
            : translate("backup.noBackupYet")}
        </AppText>
        <AppText t={t} kind="label">
          {translate("backup.realtimeStats")}
        </AppText>
      </View>
      <AppText t={t} kind="title">
        {translate("backup.headline", { count: contacts })}
      </AppText>
      <AppText t={t} kind="secondary">
        {translate("backup.dbEncrypted")}
      </AppText>
      <View style={styles.stats}>
        <Stat t={t} label={translate("backup.conversations")} val={contacts} />
        <Stat t={t} label={translate("backup.groups")} val={groups} />
        <Stat t={t} label={translate("backup.identityStat")} val="1" />
        <Stat t={t} label={translate("backup.settingsStat")} val="✓" />
        <Stat t={t} label={translate("backup.messagesStat")} val="✓" />
      </View>
      <AppText t={t} kind="secondary">
        {translate("backup.messagesNotIncluded")}
      </AppText>
      {hasOwnChannels ? (
        <AppText t={t} kind="secondary">
          {translate("backup.ownChannelsStay")}
        </AppText>
      ) : null}
      {hasOtherProfiles ? (
        <AppText t={t} kind="secondary">
          {translate("backup.openProfileOnly")}
        </AppText>
      ) : null}
    </Card>
  );
}

const styles = StyleSheet.create({
  form: { gap: 14 },
  hidden: { display: "none" },
  working: { flexDirection: "row", alignItems: "center", gap: 12, minHeight: 48 },
  status: { flexDirection: "row", flexWrap: "wrap", justifyContent: "space-between", gap: 8 },
  stats: { flexDirection: "row", flexWrap: "wrap", gap: 8, marginVertical: 4 },
});
