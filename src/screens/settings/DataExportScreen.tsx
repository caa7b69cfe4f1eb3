/*
 * Writes the chosen kinds of data to a JSON file, hands it to the share step and removes it again
 * unless the outcome says it was kept. The export runs behind the lock confirmation and checks,
 * after each long wait, whether the data shown at the press is still the data shown. The screen
 * also leads to the deletion of the account, which is left to DeleteAccountModal, and from there
 * to the backup.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Button } from "@/components/Button";
import { Card } from "@/components/Card";
import { PrimaryButton } from "@/components/PrimaryButton";
import { Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { removeExport } from "@/store/backup/exportedFiles";
import { type ExportPick, writeExport } from "@/store/dataExport";
import { rememberShownData } from "@/store/shownData";
import { useTheme } from "@/theme";
import { DeleteAccountModal } from "../identity/DeleteAccountModal";
import { useLockConfirm } from "../lock/useLockConfirm";
import { shareExported } from "./backup/shareExported";
import { SettingsPage } from "./SettingsPage";

interface DataExportScreenProps {
  onBack: () => void;
  onBackup: () => void;
}

/**
 * Settings start switched off, so they are exported only on request.
 */
const FIRST_PICK: ExportPick = { messages: true, contacts: true, settings: false };

/** What leaves the phone in plain text, and the end of the account. */
export function DataExportScreen({ onBack, onBackup }: DataExportScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [pick, setPick] = useState(FIRST_PICK);
  const [isExporting, setExporting] = useState(false);
  const [isDeleting, setDeleting] = useState(false);
  const { asOwner, element } = useLockConfirm();

  const handleExport = async () => {
    // This has to be taken before the first await: it remembers what was shown at the press, and
    // the checks below compare against that moment.
    const isStillShown = rememberShownData();
    setExporting(true);
    try {
      const file = await writeExport(pick);
      // If other data came to be shown during the writing, the file is removed and never offered
      // for sharing. The await in the return keeps a failed removal inside this try, where the
      // catch handles it.
      if (!isStillShown()) return await removeExport(file.uri);
      const outcome = await shareExported(file, {
        mimeType: "application/json",
        title: translate("dataExport.dialogTitle"),
        doneTitle: translate("dataExport.title"),
      });
      // Every outcome but "kept" ends the file's use, so it goes before any message is shown and
      // doesn't wait for the alert.
      if (outcome !== "kept") await removeExport(file.uri);
      // Checked anew, since the share step may have taken long; a message about the earlier data
      // has no place over other data.
      if (outcome === "noWay" && isStillShown()) {
        themedAlert(translate("dataExport.noShareTitle"), translate("dataExport.noShareDesc"));
      }
    } catch (error) {
      if (isStillShown()) themedAlert(translate("dataExport.exportError"), reasonOf(error));
    } finally {
      // Runs on the early return and after a failure too, so the button can't stay busy.
      setExporting(false);
    }
  };

  // Builds one toggle for one key of the pick; label and sub are translation keys, not finished
  // texts. The other keys are carried over: from the first pick, turning settings on gives true
  // for all three.
  const choice = (key: keyof ExportPick, label: string, sub: string, noBorder = false) => (
    <Toggle
      t={t}
      noBorder={noBorder}
      label={translate(label)}
      sub={translate(sub)}
      value={pick[key]}
      onChange={(value) => setPick({ ...pick, [key]: value })}
    />
  );
  // The media row is fixed at off and disabled, and has no key in the pick; it only tells that
  // media stay out. The export button passes through asOwner, while the delete button merely opens
  // the modal.
  return (
    <SettingsPage title={translate("dataExport.title")} onBack={onBack}>
      <Card t={t} style={styles.block}>
        <AppText t={t} color={t.textDim}>
          {translate("dataExport.infoDesc")}
        </AppText>
      </Card>
      <Section t={t} label={translate("dataExport.exportSection")}>
        {choice("messages", "common.messages", "dataExport.messagesSub")}
        <Toggle
          t={t}
          disabled
          label={translate("dataExport.media")}
          sub={translate("dataExport.mediaSub")}
          value={false}
          onChange={() => {}}
        />
        {choice("contacts", "common.contacts", "dataExport.contactsSub")}
        {choice("settings", "common.settings", "dataExport.settingsSub", true)}
      </Section>
      <Card t={t} style={[styles.block, styles.format]}>
        <AppText t={t} kind="label">
          {translate("dataExport.format")}
        </AppText>
        <AppText t={t} kind="strong">
          {translate("dataExport.formatValue")}
        </AppText>
      </Card>
      <PrimaryButton
        t={t}
        label={translate("dataExport.generateBtn")}
        busy={isExporting}
        onPress={() => void asOwner(handleExport)}
        style={styles.block}
      />
      <View style={[styles.divider, { backgroundColor: t.divider }]} />
      <Section t={t} label={translate("dataExport.deleteAccount")}>
        <View style={styles.deletion}>
          <AppText t={t} color={t.textDim}>
            {translate("dataExport.deleteDesc")}
          </AppText>
          <Button
            t={t}
            label={translate("dataExport.deleteBtn")}
            onPress={() => setDeleting(true)}
            ink={t.danger}
            look={{ borderColor: t.danger }}
          />
        </View>
      </Section>
      {element}
      <DeleteAccountModal
        visible={isDeleting}
        onClose={() => setDeleting(false)}
        onOpenBackup={onBackup}
      />
    </SettingsPage>
  );
}

const styles = StyleSheet.create({
  block: { marginHorizontal: 16, marginVertical: 10 },
  format: { flexDirection: "row", justifyContent: "space-between", alignItems: "center" },
  divider: { height: 1, marginVertical: 16 },
  deletion: { gap: 14, padding: 16 },
});
