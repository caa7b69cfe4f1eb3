/*
 * Lays out the settings tab: a scrolling column of sections between the top bar and the tab bar.
 * Toggles write to the preferences store directly, while rows that lead elsewhere call the
 * callbacks handed in by the caller, so the screen itself knows no routes. The one thing it opens
 * by itself is the sheet for inviting a friend. Two rows, for inviting and for panic, depend on
 * the duressActive preference, which their sections read for themselves.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { ScrollView } from "@/components/lists";
import { Section } from "@/components/Section";
import { TabBar, type TabId } from "@/components/TabBar";
import { Toggle } from "@/components/Toggle";
import { TopBar } from "@/components/TopBar";
import { FEDERATION } from "@/config";
import { isUnifiedPushAvailable } from "@/notifications/unifiedPush";
import { useContacts } from "@/store/contacts";
import { usePreferences } from "@/store/preferences";
import { useShownTorConnection } from "@/store/shownTorConnection";
import { useTheme } from "@/theme";
import { InviteFriendSheet } from "../contacts/InviteFriendSheet";
import { CallToggles } from "./CallToggles";
import { AboutSection } from "./privacy/AboutSection";
import { AppearanceSection, LanguageSection } from "./privacy/LookSections";
import { ProfileCard } from "./privacy/ProfileCard";
import { type RowItem, RowList } from "./privacy/RowList";
import { UnifiedPushToggle } from "./UnifiedPushToggle";

/**
 * Apart from onTab, the callbacks carry no argument. Those not named in the screen's parameters
 * are gathered into one object and passed on to the sections.
 */
interface PrivacyScreenProps {
  onTab: (tab: TabId) => void;
  onCreateProfile?: () => void;
  onProfile: () => void;
  onBlocked: () => void;
  onTorConnection: () => void;
  onRelay: () => void;
  onBackup: () => void;
  onNotifications: () => void;
  onExport: () => void;
  onLock: () => void;
  onDevices: () => void;
  onPanic: () => void;
}

/** The third tab: the user's own profile, and the settings. */
export function PrivacyScreen({ onTab, onCreateProfile, onProfile, ...open }: PrivacyScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Held here and not in the contacts section, because the sheet is drawn beside the scrolling
  // content and not within it.
  const [isInviting, setInviting] = useState(false);
  // Spreading the gathered callbacks gives a section more than it uses; its Pick type states which
  // it needs. A new row therefore takes a new prop on the screen and its name in that section's
  // Pick.
  return (
    <View style={styles.page}>
      <TopBar t={t} big title={translate("privacy.title")} />
      <ScrollView style={styles.page} contentContainerStyle={styles.content}>
        <ProfileCard onPress={onProfile} />
        <AppearanceSection />
        <SharingSections />
        <ContactsSection onInvite={() => setInviting(true)} onBlocked={open.onBlocked} />
        <NetworkSection {...open} />
        <CallsSection />
        <AlertsSection {...open} />
        <DevicesSection {...open} />
        <LanguageSection />
        <AboutSection />
      </ScrollView>
      <TabBar t={t} current="settings" onChange={onTab} onCreateProfile={onCreateProfile} />
      <InviteFriendSheet visible={isInviting} onClose={() => setInviting(false)} />
    </View>
  );
}

/**
 * Each name serves twice, as the key in the store and as the stem of two translation keys:
 * "readReceipts" leads to privacy.readReceipts and privacy.readReceiptsSub. A name added here
 * needs a boolean preference and both texts.
 */
type OwnToggle = "readReceipts" | "typingIndicator" | "blockScreenshots" | "requireGroupApproval";

interface PreferenceToggleProps {
  preference: OwnToggle;
  icon: IconName;
  noBorder?: boolean;
}

function PreferenceToggle({ preference, icon, noBorder }: PreferenceToggleProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Selects the one value this row shows, not the whole store. The setter is fetched at the press,
  // as it is not needed for drawing.
  const value = usePreferences((s) => s[preference]);
  return (
    <Toggle
      t={t}
      noBorder={noBorder}
      icon={<Icon name={icon} color={t.textDim} />}
      label={translate(`privacy.${preference}`)}
      sub={translate(`privacy.${preference}Sub`)}
      value={value}
      onChange={(isOn) => void usePreferences.getState().set(preference, isOn)}
    />
  );
}

/**
 * The last toggle of each section goes without a border, so a row added at the end has to take
 * over noBorder.
 */
function SharingSections() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <>
      <Section t={t} label={translate("privacy.dataSharingSection")}>
        <PreferenceToggle preference="readReceipts" icon="CheckCheck" />
        <PreferenceToggle preference="typingIndicator" icon="Pencil" />
        <PreferenceToggle noBorder preference="blockScreenshots" icon="EyeOff" />
      </Section>
      <Section t={t} label={translate("privacy.groupsSection")}>
        <PreferenceToggle noBorder preference="requireGroupApproval" icon="Users" />
      </Section>
    </>
  );
}

function ContactsSection(props: { onInvite: () => void; onBlocked: () => void }) {
  const { onInvite, onBlocked } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // While this is set, the invitation is left out and the row for blocked contacts stands alone.
  const duressActive = usePreferences((s) => s.duressActive);
  // The selector returns a number and not the filtered array, which would be a new object on each
  // call and so look like a change each time.
  const count = useContacts((s) => s.contacts.filter(({ blocked }) => blocked).length);
  // The count chooses the text as well as filling it: with 2 blocked contacts the row reads
  // blocked.countSub with a count of 2, with 0 it reads blocked.emptyTitle.
  return (
    <Section t={t} label={translate("privacy.contactsSection")}>
      <RowList
        items={[
          !duressActive && {
            icon: "UserPlus",
            label: translate("invite.title"),
            sub: translate("invite.sub"),
            onPress: onInvite,
          },
          {
            icon: "Ban",
            label: translate("blocked.title"),
            sub: translate(count > 0 ? "blocked.countSub" : "blocked.emptyTitle", { count }),
            onPress: onBlocked,
          },
        ]}
      />
    </Section>
  );
}

/**
 * Narrows the screen's props instead of declaring them again, so the signatures can't drift apart.
 */
type Opened = Pick<PrivacyScreenProps, "onTorConnection" | "onRelay" | "onBackup">;

function NetworkSection({ onTorConnection, onRelay, onBackup }: Opened) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The transport's name becomes part of a translation key below, so each value it can take needs
  // a text under torConnection.transport.
  const { transport } = useShownTorConnection();
  // The Tor row and the one for disappearing messages have no onPress: they inform and lead
  // nowhere. Where FEDERATION is off, the relay's place in the list holds a falsy value instead of
  // a row.
  return (
    <Section t={t} label={translate("privacy.networkSection")}>
      <RowList
        items={[
          {
            icon: "Shield",
            label: translate("privacy.torLabel"),
            sub: translate("privacy.torSub"),
          },
          {
            icon: "Globe",
            label: translate("torConnection.title"),
            sub: translate(`torConnection.transport.${transport}`),
            onPress: onTorConnection,
          },
          FEDERATION && {
            icon: "Server",
            label: translate("privacy.myRelay"),
            sub: translate("privacy.myRelaySub"),
            onPress: onRelay,
          },
          {
            icon: "Database",
            label: translate("privacy.encryptedBackup"),
            sub: translate("privacy.encryptedBackupSub"),
            onPress: onBackup,
          },
          {
            icon: "Timer", // each chat has its own
            label: translate("privacy.disappearingMessages"),
            sub: translate("privacy.disappearingMessagesSub"),
          },
        ]}
      />
    </Section>
  );
}

function CallsSection() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Decides two things together: whether the UnifiedPush toggle is drawn, and which row is the
  // last. Without it the call toggles end the section and drop their border; with it they keep the
  // border and the added toggle goes without.
  const hasPush = isUnifiedPushAvailable();
  return (
    <Section t={t} label={translate("privacy.callsSection")}>
      <CallToggles noBorder={!hasPush} />
      {hasPush ? <UnifiedPushToggle t={t} noBorder /> : null}
    </Section>
  );
}

function AlertsSection(props: Pick<PrivacyScreenProps, "onNotifications" | "onExport" | "onLock">) {
  const { onNotifications, onExport, onLock } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // None of these rows depends on a condition, so the list is typed as plain rows, with no falsy
  // entries as in the sections that hide some.
  const rows: RowItem[] = [
    {
      icon: "Bell",
      label: translate("privacy.notifications"),
      sub: translate("privacy.notificationsSub"),
      onPress: onNotifications,
    },
    {
      icon: "Download",
      label: translate("privacy.yourData"),
      sub: translate("privacy.yourDataSub"),
      onPress: onExport,
    },
    {
      icon: "Lock",
      label: translate("privacy.lockScreen"),
      sub: translate("privacy.lockScreenSub"),
      onPress: onLock,
    },
  ];
  return (
    <Section t={t} label={translate("privacy.alertsSection")}>
      <RowList items={rows} />
    </Section>
  );
}

/** The decoy says nothing of panic. */
function DevicesSection({ onDevices, onPanic }: Pick<PrivacyScreenProps, "onDevices" | "onPanic">) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Read through the hook, so the list is drawn anew when the preference changes while the screen
  // is open.
  const duressActive = usePreferences((s) => s.duressActive);
  // Linked devices stay reachable in either state; only the second entry turns to false under
  // duressActive.
  return (
    <Section t={t} label={translate("privacy.devicesSection")}>
      <RowList
        items={[
          {
            icon: "Monitor",
            label: translate("privacy.linkedDevices"),
            sub: translate("privacy.linkedDevicesSub"),
            onPress: onDevices,
          },
          !duressActive && {
            icon: "ShieldAlert",
            label: translate("privacy.panicMode"),
            sub: translate("privacy.panicModeSub"),
            onPress: onPanic,
          },
        ]}
      />
    </Section>
  );
}

/**
 * The page style serves both the outer view and the scroll view: the first fills the screen, the
 * second takes the height left between the two bars.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { paddingBottom: 24 },
});
