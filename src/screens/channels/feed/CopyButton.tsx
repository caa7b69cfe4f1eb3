/*
 * Copies the given text at a tap; the icon turns from a copy sign into a check for as long as
 * useCopy reports the text as copied.
 */
import { useTranslation } from "react-i18next";
import { IconButton } from "@/components/IconButton";
import { useCopy } from "@/components/useCopy";
import type { ThemePalette } from "@/theme";

const COPIED_MS = 2_000;

/** For words that couldn't be posted. */
export function CopyButton({ t, text }: { t: ThemePalette; text: string }) {
  const { t: translate } = useTranslation();
  const { copied, copy } = useCopy(COPIED_MS);
  return (
    <IconButton
      t={t}
      icon={copied ? "Check" : "Copy"}
      label={translate("messageActions.copy")}
      onPress={() => copy(text)}
    />
  );
}
