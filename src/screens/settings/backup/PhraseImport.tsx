/*
 * Draws the card for pasting a recovery phrase, with buttons to import it or to cancel. It neither
 * keeps nor tests the text; the caller owns it and does the import.
 */
import { useTranslation } from "react-i18next";
import { Card } from "@/components/Card";
import { GhostButton } from "@/components/GhostButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import type { WritingField } from "@/components/useWriting";
import { useTheme } from "@/theme";

interface PhraseImportProps {
  /**
   * Comes from the caller's useWriting, so the caller can read the text when onImport is called.
   * It is spread last on the input, and its props win over those set before it.
   */
  field: WritingField;
  onImport: () => void;
  onCancel: () => void;
}

export function PhraseImport({ field, onImport, onCancel }: PhraseImportProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Card t={t} style={{ gap: 12 }}>
      <TextField
        t={t}
        multiline
        rows={3}
        keyboard="code"
        label={translate("backup.pasteRecovery")}
        placeholder={translate("backup.mnemonicPlaceholder")}
        {...field}
      />
      <PrimaryButton t={t} label={translate("backup.importPhrase")} onPress={onImport} />
      <GhostButton t={t} label={translate("common.cancel")} onPress={onCancel} />
    </Card>
  );
}
