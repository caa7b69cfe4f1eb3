/*
 * Picks what to show for a key check from three inputs: the user's own identity, the contact
 * looked up by id, and a local flag for showing the own side. The tests run in a fixed order, so
 * each view receives only data that is present. Without a contact id the own view is all there is;
 * with one, the contact's view can switch to the own view and back while the screen stays open.
 */
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { ContactView } from "./verify/ContactView";
import { OwnView } from "./verify/OwnView";

interface VerifyScreenProps {
  onBack: () => void;
  onScan: () => void;
  /** Without one the user's own safety words show, for the other to compare. */
  contactId?: string;
}

/** Where two people check that each holds the other's real key. */
export function VerifyScreen({ onBack, onScan, contactId }: VerifyScreenProps) {
  const { t } = useTheme();
  const identity = useIdentity((s) => s.identity);
  // A missing id and an id that finds nobody both leave this falsy. So `contactId` has to be
  // tested before `contact` below, or the own view would turn into the not-found notice.
  const contact = useContacts((s) => (contactId ? s.get(contactId) : undefined));
  const [showsOwn, setShowsOwn] = useState(false);

  // Holds back every view, the contact's too, until the store has an identity.
  if (!identity) {
    return (
      <Notice textKey="verify.loading" onBack={onBack}>
        <ActivityIndicator size="large" color={t.accent} />
      </Notice>
    );
  }
  if (!contactId) return <OwnView identity={identity} onBack={onBack} onScan={onScan} />;
  if (!contact) {
    return (
      <Notice textKey="verify.contactNotFound" onBack={onBack}>
        <Icon name="Shield" size={48} color={t.textDim} />
      </Notice>
    );
  }
  if (showsOwn) {
    // Back only clears the flag here, which returns to the contact's view instead of calling the
    // screen's own `onBack`.
    return <OwnView identity={identity} onBack={() => setShowsOwn(false)} onScan={onScan} />;
  }
  const showOwn = () => setShowsOwn(true);
  return <ContactView contact={contact} onBack={onBack} onScan={onScan} onShowOwn={showOwn} />;
}

interface NoticeProps {
  textKey: "verify.loading" | "verify.contactNotFound";
  onBack: () => void;
  children: ReactNode;
}

function Notice({ textKey, onBack, children }: NoticeProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Page t={t} title={translate("verify.title")} onBack={onBack}>
      <View style={styles.notice}>
        {children}
        <AppText t={t} color={t.textDim}>
          {translate(textKey)}
        </AppText>
      </View>
    </Page>
  );
}

const styles = StyleSheet.create({
  notice: { flex: 1, alignItems: "center", justifyContent: "center", gap: 16 },
});
