import { useTranslation } from "react-i18next";
import { FlatList, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { IconButton } from "@/components/IconButton";
import { Row } from "@/components/Row";
import { TopBar } from "@/components/TopBar";
import { badgeText } from "@/components/unreadBadges";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { type ThemePalette, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { EmptyHero } from "./EmptyHero";
import { RelayState } from "./RelayState";

interface HomeScreenProps {
  onOpenChat: (contact: Contact) => void;
  onAddContact?: () => void;
}

/** A plain list of people. The real chat list takes its place. */
export function HomeScreen({ onOpenChat, onAddContact }: HomeScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const contacts = useContacts((s) => s.contacts);
  const people = contacts.filter(({ hidden, blocked }) => !hidden && !blocked);
  return (
    <View style={styles.page}>
      <TopBar
        t={t}
        big
        title="Corvane"
        right={
          onAddContact && people.length > 0 ? (
            <IconButton
              t={t}
              icon="Plus"
              label={translate("addContact.title")}
              onPress={onAddContact}
            />
          ) : null
        }
      />
      <View style={styles.state}>
        <RelayState />
      </View>
      {people.length === 0 ? (
        <EmptyHero t={t} onAdd={onAddContact} />
      ) : (
        <FlatList
          data={people}
          keyExtractor={({ orvelId }) => orvelId}
          renderItem={({ item }) => (
            <Row
              t={t}
              icon={
                <Avatar
                  t={t}
                  seed={item.publicKeyB64}
                  photoUri={item.avatarImage}
                  color={item.color}
                />
              }
              label={item.name}
              onPress={() => onOpenChat(item)}
              trailing={<Unread t={t} chatId={item.orvelId} />}
            />
          )}
        />
      )}
    </View>
  );
}

function Unread({ t, chatId }: { t: ThemePalette; chatId: string }) {
  const badge = badgeText(useMessages((s) => s.unreadCounts[chatId] ?? 0));
  return badge ? (
    <AppText t={t} kind="strong" color={t.accent}>
      {badge}
    </AppText>
  ) : null;
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  state: { paddingHorizontal: 16, paddingBottom: 12 },
});
