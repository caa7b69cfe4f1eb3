/*
 * Shows the recovery phrase of the identity, hidden behind dots until the user passes the lock.
 * Revealing goes through confirm, hiding needs no check, and each new reveal asks again.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { GhostButton } from "@/components/GhostButton";
import { recoveryPhrase } from "@/store/backup";
import { useIdentity } from "@/store/identity";
import { FONTS, useTheme } from "@/theme";
import { useLockConfirm } from "../../lock/useLockConfirm";

const WORDS = 32;
/**
 * Made without the real phrase, so while hidden the text on the screen holds no part of it.
 */
const HIDDEN = Array.from({ length: WORDS }, () => "●●●●").join(" ");

export function RecoveryPhrase() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const identity = useIdentity((s) => s.identity);
  const [isShown, setShown] = useState(false);
  const { confirm, element } = useLockConfirm();
  // The answer of confirm becomes the state as it is: a refusal leaves the phrase hidden.
  const reveal = async () => setShown(await confirm());
  // The phrase is fetched only while shown and with an identity present. recoveryPhrase takes no
  // argument, so identity is listed to have it read anew when that changes.
  const phrase = useMemo(() => (isShown && identity ? recoveryPhrase() : ""), [isShown, identity]);
  return (
    <Card t={t}>
      <AppText t={t} kind="label">
        {translate("backup.recoveryPhrase")}
      </AppText>
      <AppText
        t={t}
        aria-hidden={!isShown}
        color={isShown ? t.text : t.textFaint}
        style={{ fontFamily: FONTS.mono }}
      >
        {isShown ? phrase : HIDDEN}
      </AppText>
      <AppText t={t} kind="secondary">
        {translate("backup.wordsAlone")}
      </AppText>
      <GhostButton
        t={t}
        label={translate(isShown ? "backup.hide" : "backup.reveal")}
        onPress={() => (isShown ? setShown(false) : void reveal())}
      />
      {element}
    </Card>
  );
}
