import { memo, type ReactNode, useEffect } from "react";
import { registerProfileSwitchOverlay } from "@/components/profileSwitcher";
import type { TabId } from "@/components/TabBar";
import { placeCall } from "@/screens/calls/placeCall";
import { ChannelCreateScreen } from "@/screens/channels/ChannelCreateScreen";
import { ChannelDiscoverScreen } from "@/screens/channels/ChannelDiscoverScreen";
import { ChannelFeedScreen } from "@/screens/channels/ChannelFeedScreen";
import { ChannelInfoScreen } from "@/screens/channels/ChannelInfoScreen";
import { ChatScreen } from "@/screens/chats/ChatScreen";
import { type Conversation, withContact, withGroup } from "@/screens/chats/chat/conversation";
import { HomeScreen } from "@/screens/chats/HomeScreen";
import { ScheduledScreen } from "@/screens/chats/ScheduledScreen";
import { AddContactScreen } from "@/screens/contacts/AddContactScreen";
import { BlockedContactsScreen } from "@/screens/contacts/BlockedScreen";
import { ContactDetailScreen } from "@/screens/contacts/ContactDetailScreen";
import { ContactsScreen } from "@/screens/contacts/ContactsScreen";
import { EphemeralScreen } from "@/screens/contacts/EphemeralScreen";
import { FirstContactScreen } from "@/screens/contacts/FirstContactScreen";
import { ScanQRScreen } from "@/screens/contacts/ScanQRScreen";
import { VerifyScreen } from "@/screens/contacts/VerifyScreen";
import { BroadcastComposeScreen } from "@/screens/distribution/BroadcastComposeScreen";
import { DistributionListsScreen } from "@/screens/distribution/DistributionListsScreen";
import { GroupAdminScreen } from "@/screens/groups/GroupAdminScreen";
import { GroupChatScreen } from "@/screens/groups/GroupChatScreen";
import { GroupJoinScreen } from "@/screens/groups/GroupJoinScreen";
import { GroupPostsScreen } from "@/screens/groups/GroupPostsScreen";
import { GroupsScreen, type GroupsSegment } from "@/screens/groups/GroupsScreen";
import { PollScreen } from "@/screens/groups/PollScreen";
import { sendPoll } from "@/screens/groups/polls/sendPoll";
import { CreateProfileScreen } from "@/screens/identity/CreateProfileScreen";
import { ProfileScreen } from "@/screens/identity/ProfileScreen";
import { ProfileSwitcherScreen } from "@/screens/identity/ProfileSwitcherScreen";
import { ProfileSwitchOverlay } from "@/screens/identity/ProfileSwitchOverlay";
import { LockConfigScreen } from "@/screens/lock/LockConfigScreen";
import { LockScreen } from "@/screens/lock/LockScreen";
import { LockSettingsScreen } from "@/screens/lock/LockSettingsScreen";
import { PanicScreen } from "@/screens/lock/PanicScreen";
import { LocationScreen } from "@/screens/media/LocationScreen";
import { MultiPreviewScreen } from "@/screens/media/MultiPreviewScreen";
import { ViewOnceScreen } from "@/screens/media/ViewOnceScreen";
import { ViewOnceSendScreen } from "@/screens/media/ViewOnceSendScreen";
import { SearchScreen } from "@/screens/search/SearchScreen";
import { AppIconScreen } from "@/screens/settings/AppIconScreen";
import { BackupScreen } from "@/screens/settings/BackupScreen";
import { DataExportScreen } from "@/screens/settings/DataExportScreen";
import { DevicesScreen } from "@/screens/settings/DevicesScreen";
import { KeysScreen } from "@/screens/settings/KeysScreen";
import { NotificationsScreen } from "@/screens/settings/NotificationsScreen";
import { PrivacyScreen } from "@/screens/settings/PrivacyScreen";
import { RelaySettingsScreen } from "@/screens/settings/RelaySettingsScreen";
import { TorConnectionScreen } from "@/screens/settings/TorConnectionScreen";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import { AttachPlace } from "./AttachPlace";
import { sendPreviewed } from "./attachments";
import { GroupCallPlace } from "./GroupCallPlace";
import {
  close,
  closeAllOf,
  emptyStack,
  goHome,
  pop,
  push,
  replace,
  reset,
  returnTo,
  selectTab,
  showArchive,
  useNavigation,
} from "./navigation";
import type { RouteName, RouteOf, RouteParams, ShellRoute } from "./routes";
import { useGoesOn } from "./useNetworkError";
import { panic } from "./wiping";

/**
 * Which screen shows a route, and where its buttons lead. A new screen is a route in `routes.ts` and an
 * entry here. It is loaded when it is first drawn (`metro.config.js`), so what has to listen from the
 * start is imported elsewhere.
 *
 * Screens are made of `components`; what a second one needs moves there, and into the gallery. What is typed
 * is held by `useWriting`, lists come from `components/lists`, and a button in a message is a `Button`, an
 * `IconButton` or a `MessageButton`. Pictures are drawn with `Picture`, which looks at their size first. Other apps
 * would open over the lock after a wait: `openOtherApp` asks first. How something went that has
 * waited for a relay is told with `alertAfterWait`, or it would show in the decoy. Buttons that take the
 * place of others stand in `NewButtons`, or a double tap would press both. A window is a `components/Modal`;
 * what closes within a page and leaves room for other buttons calls `useClosing`. What must not happen
 * twice and isn't a `Button`, such as a row that sends, asks `useOnePress`. The back key does what the
 * page's `BackButton` does; a page without one calls `useBackStep`.
 */
export const SCREENS: { [Name in RouteName]: (params: RouteParams[Name]) => ReactNode } = {
  chat: ({ contact }) => (
    <ChatScreen
      contact={contact}
      onBack={pop}
      onContactDetail={opener({ name: "contact", contact })}
      onAttach={opener({ name: "attach", contact })}
      onEphemeral={opener({ name: "ephemeral", chatId: contact.orvelId })}
      onVerify={() => push({ name: "verify", contactId: contact.orvelId })}
      onViewOnce={(mediaUri, messageId) => push({ name: "viewonce", contact, mediaUri, messageId })}
    />
  ),
  scheduled: () => <ScheduledScreen onBack={pop} />,
  add: (params) => (
    <AddContactScreen
      {...params}
      onCancel={pop}
      onAdded={welcome}
      onGroupInvite={(invite) => replace({ name: "groupJoin", ...invite })}
    />
  ),
  scan: () => (
    <ScanQRScreen
      onCancel={pop}
      onAdded={welcome}
      onGroupInvite={(groupId, groupName, adminId) =>
        replace({ name: "groupJoin", groupId, groupName, adminId })
      }
    />
  ),
  verify: ({ contactId }) => (
    <VerifyScreen contactId={contactId} onBack={pop} onScan={() => push({ name: "scan" })} />
  ),
  contact: ({ contact }) => (
    <ContactDetailScreen
      contact={contact}
      onBack={pop}
      onRemoved={() => closeAllOf(contact.orvelId)}
      onChat={() => openChatAnew(contact)}
      onCall={(media) => {
        openChatAnew(contact);
        setTimeout(() => void placeCall(contact.orvelId, media), CHAT_OPENS_MS);
      }}
      onVerify={() => push({ name: "verify", contactId: contact.orvelId })}
      onEphemeral={opener({ name: "ephemeral", chatId: contact.orvelId })}
    />
  ),
  groupadmin: ({ group }) => (
    <GroupAdminScreen
      group={group}
      onBack={() => {
        // The chat below is gone with the group.
        if (useGroups.getState().groups.some(({ id }) => id === group.id)) pop();
        else closeAllOf(group.id);
      }}
      onOpenPosts={opener({ name: "groupPosts", group })}
    />
  ),
  groupPosts: (params) => <GroupPostsScreen {...params} onBack={pop} />,
  location: (route) => (
    <LocationScreen contact={route.contact} onBack={pop} onShare={() => close(route)} />
  ),
  poll: (route) => (
    <PollScreen
      group={route.group}
      onBack={() => close(route)}
      onSend={(poll) => sendPoll(route.group.id, poll).catch(() => {})}
    />
  ),
  groupJoin: (invite) => (
    <GroupJoinScreen
      {...invite}
      onBack={() => close(invite)}
      onOpenGroup={(group) => {
        emptyStack();
        openGroup(group);
      }}
      onAddContact={() => push({ name: "add", orvelId: invite.adminId })}
    />
  ),
  groupChat: ({ group }) => (
    <GroupChatScreen
      group={group}
      onBack={pop}
      onGroupDetail={opener({ name: "groupadmin", group })}
      onPoll={opener({ name: "poll", group })}
      onAttach={opener({ name: "groupAttach", group })}
      onSchedulePost={(initialText) => push({ name: "groupPosts", group, initialText })}
      onGroupCall={() => push({ name: "groupCall" })}
    />
  ),
  groupAttach: ({ group }) => <AttachPlace conversation={withGroup(group)} />,
  attach: ({ contact }) => (
    <AttachPlace
      conversation={withContact(contact)}
      onOpen={(name) => {
        pop();
        push({ name, contact });
      }}
    />
  ),
  multiPreview: ({ conversation, assets }) => (
    <MultiPreviewScreen
      assets={assets}
      recipientName={nameOf(conversation)}
      onBack={pop}
      onSend={(all, caption) => sendPreviewed(conversation, all, caption)}
    />
  ),
  firstContact: ({ contact }) => (
    <FirstContactScreen
      contact={contact}
      onOpenChat={() => reset({ name: "chat", contact })}
      onAddAnother={() => reset({ name: "add" })}
      onVerify={() => push({ name: "verify", contactId: contact.orvelId })}
    />
  ),
  contacts: () => (
    <ContactsScreen
      onBack={pop}
      onAddContact={() => push({ name: "add" })}
      onOpenContact={openContact}
      onChat={openChat}
    />
  ),
  blocked: () => <BlockedContactsScreen onBack={pop} />,
  ephemeral: ({ chatId }) => <EphemeralScreen chatId={chatId} onBack={pop} />,
  search: () => (
    <SearchScreen
      onBack={pop}
      onOpenChat={openChat}
      onOpenContact={openContact}
      onOpenGroupChat={openGroup}
    />
  ),
  distribution: () => (
    <DistributionListsScreen
      onBack={pop}
      onOpenList={(list) => push({ name: "broadcast", list })}
    />
  ),
  broadcast: ({ list }) => <BroadcastComposeScreen list={list} onBack={pop} />,
  viewonce: (params) => <ViewOnceScreen {...params} onBack={pop} />,
  viewoncesend: (route) => (
    <ViewOnceSendScreen contact={route.contact} onBack={pop} onSent={() => close(route)} />
  ),
  channelDiscover: () => <ChannelDiscoverScreen onBack={pop} onOpenChannel={openChannel} />,
  channelCreate: () => <ChannelCreateScreen onBack={pop} onCreated={pop} />,
  channelFeed: ({ channelId }) => (
    <ChannelFeedScreen
      channelId={channelId}
      onBack={pop}
      onOpenInfo={() => push({ name: "channelInfo", channelId })}
    />
  ),
  channelInfo: (route) => (
    <ChannelInfoScreen channelId={route.channelId} onBack={() => close(route)} />
  ),
  groupCall: (route) => <GroupCallPlace onClose={() => close(route)} />,
  profile: () => (
    <ProfileScreen
      onBack={pop}
      onAppIcon={opener({ name: "appIcon" })}
      onKeys={opener({ name: "keys" })}
      onDevices={opener({ name: "devices" })}
      onExport={opener({ name: "export" })}
      onProfileSwitcher={opener({ name: "profileSwitcher" })}
      onBackup={opener({ name: "backup" })}
    />
  ),
  profileSwitcher: () => (
    <ProfileSwitcherScreen onBack={pop} onCreateProfile={() => push({ name: "createProfile" })} />
  ),
  backup: () => <BackupScreen onBack={pop} />,
  export: () => <DataExportScreen onBack={pop} onBackup={() => push({ name: "backup" })} />,
  lockConfig: () => (
    <LockConfigScreen
      onBack={pop}
      onLockTest={() => push({ name: "lock" })}
      onLockSettings={() => push({ name: "lockSettings" })}
    />
  ),
  lockSettings: () => <LockSettingsScreen onBack={pop} />,
  lock: () => <LockScreen onUnlock={leaveLockTest} onPanic={panic} />,
  panic: () => <PanicScreen onBack={pop} onConfigureLock={() => push({ name: "lockConfig" })} />,
  createProfile: () => <CreateProfileScreen onBack={pop} onCreated={goHome} />,
  relay: () => <RelaySettingsScreen onBack={pop} />,
  torConnection: () => <TorConnectionScreen onBack={pop} />,
  notifs: () => <NotificationsScreen onBack={pop} />,
  appIcon: () => <AppIconScreen onBack={pop} />,
  devices: () => <DevicesScreen onBack={pop} />,
  keys: () => <KeysScreen onBack={pop} />,
};

const openChannel = (channelId: string): void => push({ name: "channelFeed", channelId });
/** Of the groups tab, which forgets it whenever another one is open. */
let lastSegment: GroupsSegment = "groups";

const nameOf = (conversation: Conversation): string => {
  if (conversation.kind === "group") return conversation.group.name;
  const { chatId, contact } = conversation;
  return useContacts.getState().get(chatId)?.name ?? contact.name;
};
/** The decoy's PIN has emptied the stack already. */
const leaveLockTest = (): void => {
  if (useNavigation.getState().stack.at(-1)?.name === "lock") pop();
};
const openChat = (contact: Contact): void => push({ name: "chat", contact });
/** In place of all that shows the contact: its page may have been opened from this very chat. */
const openChatAnew = (contact: Contact): void => {
  closeAllOf(contact.orvelId);
  openChat(contact);
};
/** A call from a contact's page begins in the chat, to which it returns. */
const CHAT_OPENS_MS = 400;
const openContact = (contact: Contact): void => push({ name: "contact", contact });
const openGroup = (group: Group): void => push({ name: "groupChat", group });

/** Who was added to join their group can be asked there. */
const welcome = (contact: Contact): void => {
  const { stack } = useNavigation.getState();
  const joining = stack.findLast(
    (route) => route.name === "groupJoin" && route.adminId === contact.orvelId,
  );
  if (joining) returnTo(joining);
  else reset({ name: "firstContact", contact });
};

/** Once the chats are drawn: the first one that is opened is to come as fast as the next. */
const CHAT_LOADS_AFTER_MS = 1_000;
const loadChat = () => ChatScreen;

function ChatsTab() {
  const isArchiveOpen = useNavigation((s) => s.isArchiveOpen);
  const areContactsLoaded = useContacts((s) => s.isLoaded);
  const goesOn = useGoesOn((s) => s.goesOn);
  useEffect(() => {
    if (!areContactsLoaded) return;
    const timer = setTimeout(loadChat, CHAT_LOADS_AFTER_MS);
    return () => clearTimeout(timer);
  }, [areContactsLoaded]);
  return (
    <HomeScreen
      showArchived={isArchiveOpen}
      onShowArchived={showArchive}
      isOffline={goesOn}
      onOpenChat={openChat}
      onAddContact={opener({ name: "add" })}
      onSearch={opener({ name: "search" })}
      onProfile={opener({ name: "profile" })}
      onContacts={opener({ name: "contacts" })}
      onDistribution={opener({ name: "distribution" })}
      onProfileSwitcher={opener({ name: "profileSwitcher" })}
      onCreateProfile={opener({ name: "createProfile" })}
      onTab={selectTab}
    />
  );
}

const TABS: Record<TabId, () => ReactNode> = {
  groups: () => (
    <GroupsScreen
      onTab={selectTab}
      onOpenGroupChat={openGroup}
      onJoinByLink={(invite) => push({ name: "groupJoin", ...invite })}
      onCreateProfile={opener({ name: "createProfile" })}
      channels={{
        onOpenChannel: openChannel,
        onDiscover: () => push({ name: "channelDiscover" }),
        onCreate: () => push({ name: "channelCreate" }),
      }}
      initialSeg={lastSegment}
      onSegChange={(segment) => {
        lastSegment = segment;
      }}
    />
  ),
  home: () => <ChatsTab />,
  settings: () => (
    <PrivacyScreen
      onTab={selectTab}
      onCreateProfile={opener({ name: "createProfile" })}
      onProfile={opener({ name: "profile" })}
      onBlocked={opener({ name: "blocked" })}
      onTorConnection={opener({ name: "torConnection" })}
      onRelay={opener({ name: "relay" })}
      onBackup={opener({ name: "backup" })}
      onNotifications={opener({ name: "notifs" })}
      onExport={opener({ name: "export" })}
      onLock={opener({ name: "lockConfig" })}
      onDevices={opener({ name: "devices" })}
      onPanic={opener({ name: "panic" })}
    />
  ),
};

registerProfileSwitchOverlay(ProfileSwitchOverlay);

/** For a button. */
const opener = (route: ShellRoute) => (): void => push(route);

// Drawn anew when something in them changes, and not whenever a page opens or closes.

export const TabScreen = memo(({ tab }: { tab: TabId }) => TABS[tab]());

export const RouteScreen = memo(function RouteScreen<Name extends RouteName>({
  route,
}: {
  route: RouteOf<Name>;
}) {
  return SCREENS[route.name](route);
});
