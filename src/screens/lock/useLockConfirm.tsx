/*
 * Asks for proof of ownership, first by biometrics where they are turned on and then by a PIN
 * card. `confirm` gives a promise that the card settles through a resolver kept in a ref;
 * `asOwner` runs a step only if it came out true. The calling screen has to draw `element`, or the
 * card can't appear and the promise stays open. Cancelling, unmounting or a newer question answers
 * false.
 */
import { type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { AppText } from "@/components/AppText";
import { DialogForm } from "@/components/DialogForm";
import { OverlayModal } from "@/components/OverlayModal";
import { useLatestState } from "@/components/useLatestState";
import { useMounted } from "@/components/useMounted";
import { useWriting } from "@/components/useWriting";
import { biometrics } from "@/platform/biometrics";
import { withPickingGuard } from "@/platform/pickers/picking";
import { judgeAskedPin } from "@/store/lock/askedPin";
import { getStoredPinLength } from "@/store/lock/pin";
import { hasShownPin } from "@/store/lock/shownPin";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { PinField } from "./PinField";

const SHORTEST_PIN = 4;
const LONGEST_PIN = 6;

async function tryBiometrics(message: string, pinLabel: string): Promise<boolean> {
  try {
    // With null no prompt is shown, and the PIN is asked for directly.
    if ((await biometrics.enrolled()) === null) return false;
    return (await withPickingGuard(() => biometrics.ask(message, pinLabel))) === "ok";
  } catch {
    // A sensor that fails refuses nobody: false only leads on to the PIN.
    return false;
  }
}

/** Takes the step once it is confirmed. */
export type AsOwner = (step: () => unknown) => Promise<void>;

interface LockConfirm {
  confirm: () => Promise<boolean>;
  asOwner: AsOwner;
  /** To be drawn by the screen that asks. */
  element: ReactNode;
}

/**
 * Before a grave step: whoever holds the phone proves to be its owner. Without an app lock nothing is
 * asked.
 */
export function useLockConfirm(): LockConfirm {
  const { t: translate } = useTranslation();
  const mounted = useMounted();
  const [isAsking, setAsking] = useState(false);
  // Resolves the question that is open. Calling it again later does no harm, since a promise
  // settles once.
  const answer = useRef<(isConfirmed: boolean) => void>(() => {});
  const close = (isConfirmed: boolean) => {
    setAsking(false);
    answer.current(isConfirmed);
  };
  // Whoever still awaits an answer gets false when the screen goes. The ref is read at that
  // moment, so it is the latest question that is answered.
  useEffect(() => () => answer.current(false), []);

  const confirm = useCallback(async () => {
    const { appLockEnabled, biometricsEnabled } = usePreferences.getState();
    const hasPin = () => hasShownPin().catch(() => true); // in doubt it can be typed
    if (!appLockEnabled || !(await hasPin())) return true;
    const [message, pinLabel] = [translate("lockConfirm.prompt"), translate("lockConfirm.usePin")];
    const isKnown = biometricsEnabled && (await tryBiometrics(message, pinLabel));
    if (!mounted.current) return false; // by now the decoy may be shown
    answer.current(false); // a second tap may have asked for the PIN meanwhile
    // Also closes a card that another tap has opened, if biometrics have succeeded by now.
    setAsking(!isKnown);
    if (isKnown) return true;
    return new Promise<boolean>((resolve) => {
      answer.current = resolve;
    });
  }, [mounted, translate]);

  // The step is awaited, so its failure reaches the caller. Without confirmation the promise
  // resolves and nothing is run.
  const asOwner: AsOwner = async (step) => {
    if (await confirm()) await step();
  };
  // The card is mounted only while it is asked for, so each question begins with an empty field
  // and no refusal.
  const element = (
    <OverlayModal visible={isAsking} onClose={() => close(false)}>
      {isAsking ? <PinCard onClose={close} /> : null}
    </OverlayModal>
  );
  return { confirm, asOwner, element };
}

function PinCard({ onClose }: { onClose: (isConfirmed: boolean) => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Six digits are allowed until the stored length is read, and also when none is stored or the
  // reading fails. With a stored 4, a fifth digit is no longer accepted.
  const [longest, setLongest] = useState(LONGEST_PIN);
  const pin = useWriting("", (next) => next.length <= longest);
  const [refusal, setRefusal] = useState<string | null>(null);
  // Only the ref is read: both events of one go come before a render, where state would still say
  // false.
  const [, setChecking, isChecking] = useLatestState(false);
  useEffect(() => {
    getStoredPinLength().then(
      (length) => setLongest(length ?? LONGEST_PIN),
      () => {},
    );
  }, []);

  const check = async () => {
    if (isChecking.current) return; // by the return key and the button in one go
    setChecking(true);
    try {
      const verdict = await judgeAskedPin(pin.current());
      // Any verdict but "wrong" closes the card, and only "right" confirms. `isChecking` stays set
      // on this way, so that nothing is judged again while the card closes.
      if (verdict !== "wrong") return onClose(verdict === "right");
      setRefusal("lockConfirm.wrongPin");
      pin.write("");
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
      disabled={() => pin.current().length < SHORTEST_PIN || isChecking.current}
      onCancel={() => onClose(false)}
      onDone={() => void check()}
    >
      <PinField
        label={translate("lockConfirm.body")}
        field={{
          ...pin.field,
          // The refusal goes with the first new input, as it speaks of the PIN before.
          onChange(typed) {
            pin.field.onChange(typed);
            setRefusal(null);
          },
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
