/*
 * Shows one contact in full and carries out its removal. The contact passed in supplies the id and
 * a fallback, while the drawn data and the record of a changed key come from the contacts store,
 * so a change there redraws the page. User choices leave through the callbacks, except removal:
 * FarewellRows calls remove, the store does the work, and onRemoved follows once that has
 * succeeded.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { Page } from "@/components/Page";
import { PageSections, Section } from "@/components/Section";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { ContactActions } from "./detail/ContactActions";
import { ContactHeader } from "./detail/ContactHeader";
import { ConversationRows } from "./detail/ConversationRows";
import { FarewellRows } from "./detail/FarewellRows";
import { KeyChangeBanner } from "./detail/KeyChangeBanner";
import { PublicKeySection } from "./detail/PublicKeySection";
import { FirstWriterBox } from "./FirstWriterBox";

interface ContactDetailScreenProps {
  /** As it was when the page was opened. */
  contact: Contact;
  onBack: () => void;
  /** The contact and its chat are gone. */
  onRemoved: () => void;
  onChat: () => void;
  onVerify: () => void;
  onCall: (media: "audio" | "video") => void;
  onEphemeral: () => void;
}

/** Everything about one contact, and what the user can decide about them. */
export function ContactDetailScreen({ contact: opened, ...leads }: ContactDetailScreenProps) {
  const { onBack, onRemoved, onChat, onVerify, onCall, onEphemeral } = leads;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The prop is a snapshot, so the store's entry wins. The snapshot stands in where the store has
  // none under this id, which keeps contact defined for everything below.
  const contact = useContacts((s) => s.get(opened.orvelId)) ?? opened;
  // A missing entry becomes null, so that the test for !== null further down is true only where a
  // changed key is recorded.
  const changedKey = useContacts((s) => s.changedKeys[opened.orvelId] ?? null);
  const [isRemoving, setRemoving] = useState(false);

  const remove = async (block: boolean) => {
    // Set before the first await: the spinner takes the place of the rows, so a second removal
    // can't be started from them while this one runs.
    setRemoving(true);
    try {
      await useContacts.getState().removeContact(contact.orvelId, { block });
      onRemoved();
    } catch (error) {
      // Only a failure resets the flag, which brings the rows back for another try. After a
      // success the spinner stays until the caller takes the page away, instead of showing a
      // contact that is gone.
      setRemoving(false);
      themedAlert(translate("common.error"), reasonOf(error));
    }
  };

  return (
    <Page t={t} title={translate("contacts.title")} onBack={onBack}>
      {isRemoving ? (
        <View style={styles.removing}>
          <ActivityIndicator size="large" color={t.accent} />
        </View>
      ) : (
        <>
          <ContactHeader contact={contact} />
          <ContactActions contact={contact} onChat={onChat} onCall={onCall} />
          <FirstWriterBox orvelId={contact.orvelId} />
          {changedKey ? (
            <KeyChangeBanner contact={contact} changedKey={changedKey} onVerify={onVerify} />
          ) : null}
          <PageSections>
            <PublicKeySection
              contact={contact}
              isChanged={changedKey !== null}
              onVerify={onVerify}
            />
            <Section t={t} label={translate("contactDetail.thisConversationSection")}>
              <ConversationRows contact={contact} onEphemeral={onEphemeral} />
              <FarewellRows contact={contact} onRemove={(block) => void remove(block)} />
            </Section>
          </PageSections>
        </>
      )}
    </Page>
  );
}

const styles = StyleSheet.create({
  removing: { flex: 1, alignItems: "center", justifyContent: "center" },
});
