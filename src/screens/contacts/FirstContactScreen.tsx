/*
 * Shown after a contact has been added: who it is, whether they are verified, and where to go
 * next. The screen looks the contact up in the store by the id of the one passed in, and hands the
 * result to the emblem and the card. A verification made elsewhere thus changes the whole page
 * while it is open. The buttons only call back; the screen itself changes nothing in the store.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { ContactAvatar } from "@/components/ContactAvatar";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { FirstWriterBox } from "./FirstWriterBox";

interface FirstContactScreenProps {
  /**
   * Its id finds the store's entry, and the object itself is drawn only where there is no such
   * entry.
   */
  contact: Contact;
  onOpenChat: () => void;
  onAddAnother: () => void;
  /** Leads to the safety words. */
  onVerify: () => void;
}

/** Who has just been added, and how sure it is that it is them. */
export function FirstContactScreen({
  contact: added,
  onOpenChat,
  onAddAnother,
  onVerify,
}: FirstContactScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Added to the 32 at the end of the page: an inset of 34 gives 66, which keeps the last button
  // clear of the system's area.
  const { bottom } = useSafeAreaInsets();
  const contact = useContacts((s) => s.get(added.orvelId)) ?? added; // it may be verified by now
  // Title, emblem, description and the verify button all go by this one flag, so they can't
  // contradict each other. Once it is true, the button is gone.
  const { verified } = contact;
  return (
    <ScrollView
      style={{ backgroundColor: t.bg }}
      contentContainerStyle={[styles.page, { paddingBottom: bottom + 32 }]}
    >
      <Emblem verified={verified} />
      <AppText t={t} kind="title" aria-live="polite" style={styles.centred}>
        {translate(verified ? "firstContact.verifiedTitle" : "addContact.addedTitle")}
      </AppText>
      <ContactCard contact={contact} />
      <FirstWriterBox orvelId={contact.orvelId} />
      <AppText t={t} color={t.textDim} style={[styles.centred, styles.description]}>
        {translate(verified ? "firstContact.verifiedDesc" : "addContact.verifyWarningBody")}
      </AppText>
      <View style={styles.buttons}>
        <PrimaryButton t={t} label={translate("firstContact.openChat")} onPress={onOpenChat} />
        {verified ? null : (
          <GhostButton t={t} label={translate("contactDetail.verifyIdentity")} onPress={onVerify} />
        )}
        <GhostButton t={t} label={translate("firstContact.addAnother")} onPress={onAddAnother} />
      </View>
    </ScrollView>
  );
}

/**
 * Shows the state by icon as well as by colour, so it can be told without seeing the colours
 * apart.
 */
function Emblem({ verified }: { verified: boolean }) {
  const { t } = useTheme();
  const tint = verified ? t.accent : t.warn;
  // The halo appends 1a to the tint as its alpha, 26 of 255 or about a tenth. This works only
  // while accent and warn are colours of the form #rrggbb; any other notation would give an
  // invalid colour.
  return (
    <View style={[styles.halo, { backgroundColor: `${tint}1a` }]}>
      <View style={[styles.disc, { backgroundColor: tint }]}>
        <Icon name={verified ? "Check" : "Shield"} size={56} color={t.accentInk} />
      </View>
    </View>
  );
}

/**
 * Gets the contact that the screen has already looked up, and so needs no subscription of its own
 * to keep its badge in step with the title.
 */
function ContactCard({ contact }: { contact: Contact }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { name, publicKeyB64, verified } = contact;
  // Named after the placeholders of the translated line. ABCDEFGHIJ gives ABCD and EFGH, and the
  // rest isn't shown. A shorter text doesn't fail, as slice then returns shorter or empty parts.
  const key = { part1: publicKeyB64.slice(0, 4), part2: publicKeyB64.slice(4, 8) };
  return (
    <Card t={t} style={styles.card}>
      <ContactAvatar t={t} size={42} contact={contact} />
      <View style={styles.texts}>
        <AppText t={t} kind="mono" numberOfLines={1}>
          {name}
        </AppText>
        <AppText t={t} kind="mono" color={verified ? t.accent : t.warn} style={styles.state}>
          {verified
            ? translate("firstContact.verifiedSub", key)
            : translate("addContact.unverifiedBadge")}
        </AppText>
      </View>
    </Card>
  );
}

/**
 * The page grows to the full height when its content is short, and the description takes the spare
 * room, which pushes the buttons to the lower edge. Taller content scrolls.
 */
const styles = StyleSheet.create({
  page: { flexGrow: 1, alignItems: "center", gap: 20, paddingTop: 48, paddingHorizontal: 24 },
  halo: {
    width: 120,
    height: 120,
    margin: 5,
    borderRadius: 60,
    alignItems: "center",
    justifyContent: "center",
  },
  disc: { width: 96, height: 96, borderRadius: 48, alignItems: "center", justifyContent: "center" },
  centred: { textAlign: "center" },
  card: { alignSelf: "stretch", flexDirection: "row", alignItems: "center", gap: 12 },
  texts: { flex: 1, gap: 4 },
  state: { fontSize: 12, lineHeight: 16 },
  description: { flexGrow: 1 },
  buttons: { alignSelf: "stretch", gap: 10 },
});
