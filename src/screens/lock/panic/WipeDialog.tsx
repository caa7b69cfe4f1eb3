/*
 * Leads through two steps to wipeNow. The first press only sets isSure, which changes the texts
 * and gives the main button its real effect. Cancelling is possible in both steps until the wipe
 * has begun.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Button } from "@/components/Button";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { NewButtons } from "@/components/NewButtons";
import { useTheme } from "@/theme";
import { wipeNow } from "./wipeNow";

/** Asks twice: it can't be undone. */
export function WipeDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Never set back here: only a newly mounted dialog begins with the first question again.
  const [isSure, setSure] = useState(false);
  const [isWiping, setWiping] = useState(false);
  const wipe = () => {
    // Comes before the call, so that both buttons are disabled while the wipe runs.
    setWiping(true);
    void wipeNow().then(() => setWiping(false));
  };
  // Also the key of the buttons below. When it changes they are mounted anew, which keeps the
  // second tap of a double tap from confirming the wipe.
  const action = isSure ? "panic.wipeAllCaps" : "panic.wipeAll";
  return (
    <>
      <View style={styles.icon}>
        <Icon name={isSure ? "ShieldAlert" : "Shield"} size={40} color={t.danger} />
      </View>
      <AppText t={t} kind="heading" style={styles.centred}>
        {translate(isSure ? "panic.areYouSure" : "panic.activatePanicTitle")}
      </AppText>
      {isSure ? (
        <AppText t={t} color={t.danger} style={styles.centred}>
          {translate("panic.cannotUndo")}
        </AppText>
      ) : null}
      <AppText t={t} color={t.textDim} style={styles.centred}>
        {translate("panic.activatePanicDesc")}
      </AppText>
      <NewButtons key={action}>
        <Button
          t={t}
          label={isWiping ? "..." : translate(action)}
          disabled={isWiping}
          ink="#ffffff"
          look={{ backgroundColor: t.danger }}
          onPress={isSure ? wipe : () => setSure(true)}
        />
        <GhostButton
          t={t}
          label={translate("common.cancel")}
          disabled={isWiping}
          onPress={onClose}
        />
      </NewButtons>
    </>
  );
}

const styles = StyleSheet.create({
  centred: { textAlign: "center" },
  icon: { alignSelf: "center" },
});
