/*
 * Warns that the contact has to write first, and draws nothing where useFirstWriter gives no name,
 * so screens can include it without a condition of their own.
 */
import { useTranslation } from "react-i18next";
import { useFirstWriter } from "@/components/useFirstWriter";
import { useTheme } from "@/theme";
import { WarningBox } from "./add/WarningBox";

/** For a contact whom nothing reaches before they have written. */
export function FirstWriterBox({ orvelId }: { orvelId: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const name = useFirstWriter(orvelId);
  // Null alone means that no warning is needed.
  if (name === null) return null;
  return (
    <WarningBox
      t={t}
      title={translate("addContact.writesFirstTitle", { name })}
      text={translate("addContact.writesFirstDesc", { name })}
    />
  );
}
