import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, FlatList, Modal, Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { sendText } from "@/socket/sendText";
import { useContacts, zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { type ThemePalette, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";

interface ForwardModalProps {
  visible: boolean;
  body: string;
  onClose: () => void;
}

const fits = ({ name, orvelId }: Contact, query: string): boolean =>
  !query.trim() || [name, orvelId].some((text) => text.toLowerCase().includes(query.toLowerCase()));

/** Sends a text again, to one of the contacts. */
export function ForwardModal({ visible, body, onClose }: ForwardModalProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const [query, setQuery] = useState("");
  const [sendingTo, setSendingTo] = useState<string | null>(null);
  const contacts = useContacts((s) => s.contacts);
  const offered = contacts.filter((contact) => !contact.blocked && fits(contact, query));

  const forward = async (contact: Contact) => {
    const { identity } = useIdentity.getState();
    if (!identity || sendingTo) return;
    if (zeroTrustBlocks(contact.orvelId)) return themedAlert(translate("chat.zeroTrustBlock"));
    setSendingTo(contact.orvelId);
    try {
      await sendText({ identity, contact, text: body });
      onClose();
      setQuery("");
    } catch (error) {
      themedAlert(translate("common.error"), error instanceof Error ? error.message : undefined);
    }
    setSendingTo(null);
  };

  return (
    <Modal
      transparent
      statusBarTranslucent
      visible={visible}
      animationType="slide"
      onRequestClose={onClose}
    >
      <Pressable aria-label={translate("common.cancel")} onPress={onClose} style={styles.dim} />
      <View
        style={[styles.sheet, { backgroundColor: t.surface, paddingBottom: Math.max(bottom, 12) }]}
      >
        <View style={[styles.handle, { backgroundColor: t.borderStrong }]} />
        <AppText t={t} kind="label" role="heading" style={styles.title}>
          {translate("forwardModal.title").toUpperCase()}
        </AppText>
        <TextField
          t={t}
          keyboard="search"
          icon={<Icon name="Search" size={18} color={t.textDim} />}
          placeholder={`${translate("common.search")}...`}
          value={query}
          onChange={setQuery}
        />
        <FlatList
          data={offered}
          keyExtractor={({ orvelId }) => orvelId}
          keyboardShouldPersistTaps="handled"
          renderItem={({ item }) => (
            <Recipient
              t={t}
              contact={item}
              sendingTo={sendingTo}
              onPress={() => void forward(item)}
            />
          )}
          ListEmptyComponent={
            <AppText t={t} color={t.textDim} style={styles.empty}>
              {translate("forwardModal.noContacts")}
            </AppText>
          }
        />
      </View>
    </Modal>
  );
}

interface RecipientProps {
  t: ThemePalette;
  contact: Contact;
  sendingTo: string | null;
  onPress: () => void;
}

function Recipient({ t, contact, sendingTo, onPress }: RecipientProps) {
  const { orvelId, name, avatarImage, color, publicKeyB64 } = contact;
  const isChosen = sendingTo === orvelId;
  return (
    <Pressable
      role="button"
      aria-label={name}
      disabled={isChosen}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        pressed && { backgroundColor: t.surface2 },
        sendingTo !== null && !isChosen && styles.others,
      ]}
    >
      <Avatar
        t={t}
        size={40}
        photoUri={avatarImage}
        name={name}
        color={color || t.accent}
        seed={publicKeyB64 || orvelId}
      />
      <View style={styles.grow}>
        <AppText t={t} kind="strong" numberOfLines={1}>
          {name}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim} numberOfLines={1} style={styles.id}>
          {orvelId}
        </AppText>
      </View>
      {isChosen ? (
        <ActivityIndicator color={t.accent} />
      ) : (
        <Icon name="Forward" size={18} color={t.textDim} />
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  dim: { flex: 1, backgroundColor: "rgba(0,0,0,0.5)" },
  sheet: {
    position: "absolute",
    left: 0,
    right: 0,
    bottom: 0,
    alignSelf: "center",
    width: "100%",
    maxWidth: 480,
    maxHeight: "75%",
    marginHorizontal: "auto",
    gap: 12,
    padding: 16,
    borderTopLeftRadius: 22,
    borderTopRightRadius: 22,
  },
  handle: { alignSelf: "center", width: 40, height: 4, borderRadius: 2 },
  title: { letterSpacing: 1.2 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 56,
    paddingHorizontal: 8,
    borderRadius: 12,
  },
  others: { opacity: 0.4 },
  grow: { flex: 1 },
  id: { fontSize: 12, lineHeight: 16 },
  empty: { paddingVertical: 32, textAlign: "center" },
});
