/*
 * Takes a new decoy PIN, stores it and tells how that went. Pressing the button or submitting the
 * field runs store, which hands the typed text to save and shows the text for the outcome it
 * returns. After a success the field is emptied and onSaved called at once, while the dialog stays
 * a moment longer so that the message can be read.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { AppText } from "@/components/AppText";
import { DialogForm } from "@/components/DialogForm";
import { useMounted } from "@/components/useMounted";
import { useWriting } from "@/components/useWriting";
import { later } from "@/platform/time/pause";
import { chooseDecoyPin } from "@/store/lock/decoyPin";
import { getStoredPinLength, verifyPIN } from "@/store/lock/pin";
import { useTheme } from "@/theme";
import { PinField } from "../PinField";

const SHOWN_MS = 1_200;
const PIN_LENGTH = 6;

const TEXTS = {
  invalid: "panic.invalidPinDesc",
  sameAsNormal: "panic.decoyPinSameAsNormal",
  neverRead: "panic.ownPinIsShort",
  saved: "panic.pinSavedDesc",
  error: "panic.pinSaveErrorDesc",
} as const;

async function save(pin: string): Promise<keyof typeof TEXTS> {
  if (pin.length !== PIN_LENGTH) return "invalid";
  try {
    // Earlier versions took four digits: the lock judges them before the others are typed.
    if ((await getStoredPinLength()) === 4) return "neverRead";
    // The same PIN can't open both profiles.
    if (await verifyPIN(pin)) return "sameAsNormal";
    await chooseDecoyPin(pin);
    return "saved";
  } catch {
    // A store that can't be read or written ends as a message too, so that save never rejects and
    // the dialog doesn't stay busy.
    return "error";
  }
}

interface DecoyPinDialogProps {
  onClose: () => void;
  onSaved: () => void;
}

export function DecoyPinDialog({ onClose, onSaved }: DecoyPinDialogProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const mounted = useMounted();
  // A seventh digit isn't taken; too few are reported by save.
  const pin = useWriting("", (next) => next.length <= PIN_LENGTH);
  const [isSaving, setSaving] = useState(false);
  const [status, setStatus] = useState<keyof typeof TEXTS | null>(null);

  const store = async () => {
    // Submitting from the keyboard also comes here, even while saving or during the closing
    // message.
    if (isSaving || status === "saved") return;
    setSaving(true);
    setStatus(null);
    const outcome = await save(pin.current());
    setStatus(outcome);
    setSaving(false);
    if (outcome !== "saved") return;
    pin.write("");
    onSaved();
    // The user may have closed the dialog within these 1.2 seconds.
    later(SHOWN_MS, () => mounted.current && onClose());
  };
  return (
    <DialogForm
      t={t}
      title={translate("panic.duressPinModalTitle")}
      text={translate("panic.duressPinModalDesc")}
      label={translate("panic.savePinBtn")}
      busy={isSaving}
      onCancel={onClose}
      onDone={() => void store()}
    >
      <PinField
        label={translate("panic.duressPinModalTitle")}
        placeholder={translate("panic.duressPinPlaceholder")}
        field={pin.field}
        onSubmit={() => void store()}
      />
      {status ? (
        <AppText t={t} role="alert" color={status === "saved" ? t.accent : t.danger}>
          {translate(TEXTS[status])}
        </AppText>
      ) : null}
    </DialogForm>
  );
}
