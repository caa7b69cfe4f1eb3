/*
 * Lets the user choose how to add somebody and shows the page for that choice. The chosen method
 * is the only state: null shows the menu, whose cards set it, and going back from a page sets it
 * to null again. Results don't pass through here, as the pages get the caller's callbacks
 * directly.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { AppText } from "@/components/AppText";
import { Page } from "@/components/Page";
import type { ParsedGroupInvite } from "@/net/inviteLinks";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { ByIdScreen } from "./add/ByIdScreen";
import { LinkScreen } from "./add/LinkScreen";
import { MethodCard } from "./add/MethodCard";
import { QRScreen } from "./add/QRScreen";
import { WarningBox } from "./add/WarningBox";

interface AddContactScreenProps {
  /** Of somebody whom the user wants to add. */
  orvelId?: string;
  /**
   * Called from the menu only; going back from one of the three pages leads to the menu first.
   */
  onCancel: () => void;
  /** Also for somebody who was a contact before. */
  onAdded: (contact: Contact) => void;
  /** The code of a group was scanned. */
  onGroupInvite: (invite: ParsedGroupInvite) => void;
}

/**
 * A new method needs a case in the switch below and a card in the menu.
 */
type Method = "qr" | "link" | "id";

/** The phone's address book is never read: identities are exchanged in one of three ways. */
export function AddContactScreen({
  orvelId,
  onCancel,
  onAdded,
  onGroupInvite,
}: AddContactScreenProps) {
  // Read on the first render only: an ID that arrives later doesn't switch the page. An empty one
  // opens the menu.
  const [method, setMethod] = useState<Method | null>(orvelId ? "id" : null);
  const toMenu = () => setMethod(null);
  // Changing the method unmounts the page before it, so what was entered there and kept in its own
  // state is lost.
  switch (method) {
    case "qr":
      return <QRScreen onBack={toMenu} onAdded={onAdded} onGroupInvite={onGroupInvite} />;
    case "link":
      return <LinkScreen onBack={toMenu} />;
    case "id":
      // The ID is passed on each time, so it is still given when the user goes back to the menu
      // and chooses this page again.
      return <ByIdScreen orvelId={orvelId} onBack={toMenu} onAdded={onAdded} />;
    case null:
      return <Menu onBack={onCancel} onChoose={setMethod} />;
  }
}

interface MenuProps {
  onBack: () => void;
  onChoose: (method: Method) => void;
}

function Menu({ onBack, onChoose }: MenuProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Page t={t} title={translate("addContact.title")} onBack={onBack}>
      <AppText t={t} color={t.textDim}>
        {translate("addContact.intro")}
      </AppText>
      <MethodCard
        t={t}
        icon="QrCode"
        label={translate("addContact.qrLabel")}
        sub={translate("addContact.qrSub")}
        cta={translate("addContact.qrCta")}
        badge={translate("addContact.recommended")}
        onPress={() => onChoose("qr")}
      />
      <MethodCard
        t={t}
        icon="Link"
        label={translate("addContact.linkLabel")}
        sub={translate("addContact.linkSub")}
        cta={translate("addContact.linkCta")}
        onPress={() => onChoose("link")}
      />
      <MethodCard
        t={t}
        icon="Hash"
        label={translate("addContact.idLabel")}
        sub={translate("addContact.idSub")}
        cta={translate("addContact.idCta")}
        onPress={() => onChoose("id")}
      />
      <WarningBox
        t={t}
        title={translate("addContact.verifyWarningTitle")}
        text={translate("addContact.verifyWarningBody")}
      />
    </Page>
  );
}
