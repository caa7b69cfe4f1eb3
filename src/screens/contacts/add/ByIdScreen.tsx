/*
 * Adds a contact from a typed or pasted ID, address or identity link, with an optional nickname.
 * Typing and pasting both go through `take`, which puts the text in the field or, for a link that
 * names a relay, adds the contact at once. The button and the nickname field's submit go through
 * `addTyped`. Both ways end in `add`, which holds the busy flag, reports failures and hands the
 * contact to `onAdded`.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator } from "react-native";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useLargeText } from "@/components/useLargeText";
import { useMounted } from "@/components/useMounted";
import { useWriting } from "@/components/useWriting";
import { reasonOf } from "@/i18n/reasonOf";
import { findIdentityLink } from "@/net/inviteLinks";
import { clipboard } from "@/platform/clipboard";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { WordedError } from "@/utils/wordedError";
import { addById, addFromLink } from "../adding";
import { readTypedAddress } from "./typedAddress";

interface ByIdScreenProps {
  /** Filled in. */
  orvelId?: string;
  onBack: () => void;
  onAdded: (contact: Contact) => void;
}

/** Adds whoever has the Orvel ID, or the address, that the user types or pastes. */
export function ByIdScreen({ orvelId = "", onBack, onAdded }: ByIdScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isLarge = useLargeText();
  const mounted = useMounted();
  const typed = useWriting(orvelId);
  const nickname = useWriting();
  const [isAdding, setIsAdding] = useState(false);
  const { problem } = readTypedAddress(typed.text);
  // Read on call rather than once per render: the button's `disabled` and `addTyped` each ask
  // afresh.
  const addressNow = () => readTypedAddress(typed.current()).address;

  // Takes the work as a function, so the busy flag is set before the work starts. A result or
  // failure that comes after the screen has gone brings neither `onAdded` nor an alert, although
  // the contact may have been added.
  const add = async (work: () => Promise<Contact>) => {
    setIsAdding(true);
    try {
      const contact = await work();
      if (mounted.current) onAdded(contact);
    } catch (error) {
      if (mounted.current) themedAlert(translate("addContact.addError"), reasonOf(error));
    } finally {
      setIsAdding(false);
    }
  };
  const addTyped = () => {
    const address = addressNow();
    // The keyboard's submit key gets here without passing the button's `disabled`, so both
    // conditions are tested again.
    if (!address || isAdding) return;
    void add(() => addById(address.orvelId, nickname.current(), address.relay));
  };
  /** It may be a whole message, with a link in it. */
  const take = async (text: string, put: (text: string) => void) => {
    // There are three outcomes. Without a link the text goes to the field in upper case, so `abc`
    // shows as `ABC`. A link without a relay puts only its ID there, for the user to confirm. A
    // link with a relay goes on to be added right away, and the field is not written.
    const link = findIdentityLink(text);
    if (!link?.relay) return put(link?.orvelId ?? text.toUpperCase());
    // Nobody types a link that names a relay: it says all there is to know.
    await add(async () => {
      // A key mismatch comes back as a result, not as an exception. Throwing it sends it to the
      // alert in `add` and keeps `onAdded` from being called.
      const { kind, contact } = await addFromLink(link, nickname.current());
      if (kind === "mitm_detected") throw new WordedError(translate("addContact.keyMismatchDesc"));
      return contact;
    });
  };

  const paste = async () => {
    // A clipboard that can't be read counts as an empty one, and neither changes the field. Blanks
    // and line breaks around the text are cut off.
    const text = (await clipboard.read().catch(() => "")).trim();
    if (text) await take(text, typed.write);
  };

  return (
    <Page t={t} title={translate("addContact.idLabel")} onBack={onBack}>
      <AppText t={t} color={t.textDim}>
        {translate("addContact.idIntro")}
      </AppText>
      <TextField
        t={t}
        keyboard="id"
        label={translate("addContact.orvelIdLabel")}
        placeholder={translate("addContact.idPlaceholder")}
        {...typed.field}
        onChange={(text) => void take(text, typed.field.onChange)}
        error={problem && translate(problem)}
        disabled={isAdding}
        trailing={
          <IconButton
            t={t}
            icon="Paste"
            label={translate("addContact.pasteA11y")}
            disabled={isAdding}
            onPress={() => void paste()}
          />
        }
      />
      <TextField
        t={t}
        keyboard="name"
        label={translate("addContact.nicknameLabel")}
        placeholder={isLarge ? undefined : translate("addContact.nicknamePlaceholder")}
        {...nickname.field}
        onSubmit={addTyped}
        disabled={isAdding}
      />
      <PrimaryButton
        t={t}
        label={translate(isAdding ? "addContact.adding" : "addContact.addBtn")}
        disabled={() => !addressNow() || isAdding}
        onPress={addTyped}
      />
      {isAdding ? <ActivityIndicator color={t.accent} /> : null}
    </Page>
  );
}
