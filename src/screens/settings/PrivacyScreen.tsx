import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, ScrollView, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { TabBar, type TabId } from "@/components/TabBar";
import { TopBar } from "@/components/TopBar";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { InviteFriendSheet } from "../contacts/InviteFriendSheet";
import { LockRows } from "../lock/LockRows";

/** A missing callback: that screen doesn't exist, and nothing offers it. */
interface PrivacyScreenProps {
  onTab: (tab: TabId) => void;
  onCreateProfile?: () => void;
  onProfile?: () => void;
  onBlocked?: () => void;
  onLock?: () => void;
  onPanic?: () => void;
}

/** The third tab: the user's own profile, and the settings. */
export function PrivacyScreen(props: PrivacyScreenProps) {
  const { onTab, onCreateProfile, onProfile, onBlocked, onLock, onPanic } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isInviting, setInviting] = useState(false);
  return (
    <View style={styles.page}>
      <TopBar t={t} big title={translate("privacy.title")} />
      <ScrollView style={styles.page} contentContainerStyle={styles.content}>
        <ProfileCard onPress={onProfile} />
        <ContactsSection onInvite={() => setInviting(true)} onBlocked={onBlocked} />
        <LockRows onLock={onLock} onPanic={onPanic} />
      </ScrollView>
      <TabBar t={t} current="settings" onChange={onTab} onCreateProfile={onCreateProfile} />
      <InviteFriendSheet visible={isInviting} onClose={() => setInviting(false)} />
    </View>
  );
}

function ProfileCard({ onPress }: { onPress?: () => void }) {
  const { t } = useTheme();
  const { identity, displayName, avatarColor, avatarImage } = useIdentity();
  return (
    <Pressable
      role="button"
      disabled={!onPress}
      onPress={onPress}
      style={({ pressed }) => [
        styles.card,
        { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radius },
        pressed && { backgroundColor: t.surface2 },
      ]}
    >
      <Avatar
        t={t}
        size={56}
        name={displayName}
        color={avatarColor}
        photoUri={avatarImage}
        seed={identity?.publicKeyB64}
      />
      <View style={styles.texts}>
        <AppText t={t} kind="heading" role="none" numberOfLines={1}>
          {displayName}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim}>
          {identity?.orvelId ?? "— — —"}
        </AppText>
      </View>
      {onPress ? <Icon name="ChevronRight" size={18} color={t.textFaint} /> : null}
    </Pressable>
  );
}

function ContactsSection(props: { onInvite: () => void; onBlocked?: () => void }) {
  const { onInvite, onBlocked } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const duressActive = usePreferences((s) => s.duressActive);
  const count = useContacts((s) => s.contacts.filter(({ blocked }) => blocked).length);
  if (duressActive && !onBlocked) return null;
  return (
    <Section t={t} label={translate("privacy.contactsSection")}>
      {duressActive ? null : (
        <Row
          t={t}
          noBorder={!onBlocked}
          icon={<Icon name="UserPlus" color={t.textDim} />}
          label={translate("invite.title")}
          sub={translate("invite.sub")}
          onPress={onInvite}
        />
      )}
      {onBlocked ? (
        <Row
          t={t}
          noBorder
          icon={<Icon name="Ban" color={t.textDim} />}
          label={translate("blocked.title")}
          sub={translate(count > 0 ? "blocked.countSub" : "blocked.emptyTitle", { count })}
          onPress={onBlocked}
        />
      ) : null}
    </Section>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { paddingBottom: 24 },
  card: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    marginHorizontal: 16,
    marginVertical: 10,
    padding: 16,
    borderWidth: 1,
  },
  texts: { flex: 1, gap: 2 },
});
