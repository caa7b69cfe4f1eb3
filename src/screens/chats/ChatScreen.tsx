import { useTranslation } from "react-i18next";
import { KeyboardAvoidingView, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { IconButton } from "@/components/IconButton";
import { TopBar } from "@/components/TopBar";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { Composer } from "./Composer";
import { Messages } from "./Messages";

interface ChatScreenProps {
  contact: Contact;
  onBack: () => void;
}

/** A plain page to write texts on. The real chat takes its place. */
export function ChatScreen({ contact: opened, onBack }: ChatScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const identity = useIdentity((s) => s.identity);
  const contact = useContacts((s) => s.get(opened.orvelId)) ?? opened;
  return (
    <KeyboardAvoidingView behavior="padding" style={styles.page}>
      <TopBar
        t={t}
        title={contact.name}
        left={
          <IconButton t={t} icon="ChevronLeft" label={translate("common.back")} onPress={onBack} />
        }
      />
      <View style={[styles.chat, { paddingBottom: Math.max(bottom, 12) }]}>
        <Messages chatId={contact.orvelId} />
        {identity ? <Composer identity={identity} contact={contact} /> : null}
      </View>
    </KeyboardAvoidingView>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  chat: { flex: 1, gap: 12, paddingHorizontal: 16 },
});
