import { type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { AppText } from "@/components/AppText";
import { DialogForm } from "@/components/DialogForm";
import { OverlayModal } from "@/components/OverlayModal";
import { biometrics } from "@/platform/biometrics";
import { getStoredPinLength } from "@/store/lock/pin";
import { hasShownPin, isShownPin } from "@/store/lock/shownPin";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { withPickingGuard } from "@/utils/picking";
import { PinField } from "./PinField";

const SHORTEST_PIN = 4;
const LONGEST_PIN = 6;

async function tryBiometrics(message: string, pinLabel: string): Promise<boolean> {
  try {
    if ((await biometrics.enrolled()) === null) return false;
    return (await withPickingGuard(() => biometrics.ask(message, pinLabel))) === "ok";
  } catch {
    return false;
  }
}

/**
 * Before a grave step: whoever holds the phone proves to be its owner. Without an app lock nothing is
 * asked. `element` has to be drawn by the screen that awaits `confirm`.
 */
export function useLockConfirm(): { confirm: () => Promise<boolean>; element: ReactNode } {
  const { t: translate } = useTranslation();
  const [isAsking, setAsking] = useState(false);
  const answer = useRef<(isConfirmed: boolean) => void>(() => {});
  const close = (isConfirmed: boolean) => {
    setAsking(false);
    answer.current(isConfirmed);
  };
  useEffect(() => () => answer.current(false), []);

  const confirm = useCallback(async () => {
    const { appLockEnabled, biometricsEnabled } = usePreferences.getState();
    if (!appLockEnabled || !(await hasShownPin())) return true;
    const [message, pinLabel] = [translate("lockConfirm.prompt"), translate("lockConfirm.usePin")];
    if (biometricsEnabled && (await tryBiometrics(message, pinLabel))) return true;
    answer.current(false);
    setAsking(true);
    return new Promise<boolean>((resolve) => {
      answer.current = resolve;
    });
  }, [translate]);

  const element = (
    <OverlayModal visible={isAsking} onClose={() => close(false)}>
      {isAsking ? <PinCard onClose={close} /> : null}
    </OverlayModal>
  );
  return { confirm, element };
}

function PinCard({ onClose }: { onClose: (isConfirmed: boolean) => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [pin, setPin] = useState("");
  const [refusal, setRefusal] = useState<string | null>(null);
  const [isChecking, setChecking] = useState(false);
  const [longest, setLongest] = useState(LONGEST_PIN);
  useEffect(() => {
    getStoredPinLength().then(
      (length) => setLongest(length ?? LONGEST_PIN),
      () => {},
    );
  }, []);

  const check = async () => {
    if (isChecking) return;
    setChecking(true);
    try {
      if (await isShownPin(pin)) return onClose(true);
      setRefusal("lockConfirm.wrongPin");
      setPin("");
    } catch {
      setRefusal("failures.unknown"); // it couldn't be read, which says nothing about the PIN
    }
    setChecking(false);
  };
  return (
    <DialogForm
      t={t}
      title={translate("lockConfirm.title")}
      text={translate("lockConfirm.body")}
      label={translate("lockConfirm.confirm")}
      disabled={pin.length < SHORTEST_PIN || isChecking}
      onCancel={() => onClose(false)}
      onDone={() => void check()}
    >
      <PinField
        label={translate("lockConfirm.body")}
        length={longest}
        value={pin}
        onChange={(typed) => {
          setPin(typed);
          setRefusal(null);
        }}
        onSubmit={() => void check()}
      />
      {refusal ? (
        <AppText t={t} role="alert" color={t.danger}>
          {translate(refusal)}
        </AppText>
      ) : null}
    </DialogForm>
  );
}
