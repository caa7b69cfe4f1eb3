/*
 * Shows a chat on one page: the own ID, a field for the receiver, the messages and the composer.
 * The field's text decides which chat it is; the messages and the composer get it normalized,
 * while the field keeps it as written. Until something is typed, the first contact in the store is
 * the receiver.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { KeyboardAvoidingView, StyleSheet } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { TextField } from "@/components/TextField";
import type { Identity } from "@/crypto/identity";
import { normalizeOrvelId } from "@/crypto/orvelId";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import { Composer } from "./Composer";
import { Messages } from "./Messages";
import { OwnId } from "./OwnId";

export function ChatPage({ identity }: { identity: Identity }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const newest = useContacts((s) => s.contacts[0]?.orvelId ?? "");
  /** Null until the user writes something: nobody new may then slip in as the receiver. */
  const [typedPeer, setTypedPeer] = useState<string | null>(null);
  // A cleared field is an empty string, which ?? lets stand, so the first contact doesn't jump
  // back in. Writing in the composer also fixes the receiver shown at that moment.
  const peer = typedPeer ?? newest;

  return (
    <KeyboardAvoidingView
      behavior="padding"
      style={[styles.page, { paddingBottom: Math.max(bottom, 12) }]}
    >
      <OwnId orvelId={identity.orvelId} />
      <TextField
        t={t}
        keyboard="id"
        label={translate("attachSheet.contact")}
        placeholder={translate("addContact.idPlaceholder")}
        value={peer}
        onChange={setTypedPeer}
      />
      <Messages chatId={normalizeOrvelId(peer)} />
      <Composer
        identity={identity}
        to={normalizeOrvelId(peer)}
        onWriting={() => setTypedPeer(peer)}
      />
    </KeyboardAvoidingView>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, gap: 12, paddingHorizontal: 16, paddingTop: 16 },
});
