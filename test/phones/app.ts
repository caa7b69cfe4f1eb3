import { type BackupEnvelope, decryptBackup } from "@/crypto/backup";
import { attachmentTypeOf, type PickedItem, resolveMedia } from "@/crypto/media";
import { randomUuid } from "@/crypto/uuid";
import { getGroup, loadMessagesByChat, loadPeerStateForAll, missedName } from "@/db/local";
import i18n from "@/i18n";
import { getHomeRelay } from "@/net/homeRelay";
import { encodeIdentityQR, parseIdentityQR } from "@/net/inviteLinks";
import { getOwnMailboxRootB64 } from "@/net/mailboxId";
import { hasRunOut, loadToldMailboxes } from "@/net/mailboxList";
import { useTorConnection } from "@/net/torSettings";
import { files } from "@/platform/files";
import { pause } from "@/platform/time/pause";
import { openItem } from "@/screens/media/viewOnce/openedItem";
import { sendReadReceipts } from "@/socket/controlMessages";
import { type GroupContent, groupMessageId, groupPayload } from "@/socket/groups/payload";
import { sendGroupMessage, sendGroupVote } from "@/socket/groups/send";
import * as linkedDevices from "@/socket/linkedDevices";
import { retryFailedMessage } from "@/socket/outbox";
import { introduceTo } from "@/socket/profile/broadcast";
import { type MigrationResult, migrateHomeRelay } from "@/socket/relayMove";
import { sendMessage } from "@/socket/send";
import { encryptAndDeliver } from "@/socket/sending/transmit";
import { type MediaDraft, sendMedia } from "@/socket/sendMedia";
import { sendToMany } from "@/socket/sendToMany";
import { sendViewOnce, type ViewOnceItem } from "@/socket/sendViewOnce";
import { useActiveCalls } from "@/store/activeCalls";
import { recoveryPhrase, restoreBackup, restorePhrase, writeBackup } from "@/store/backup";
import { useRestoredIdentity } from "@/store/backup/restoredIdentity";
import { useCall } from "@/store/call";
import { useChannels } from "@/store/channels";
import { useConnection } from "@/store/connection";
import { findContact, findPeer, useContacts } from "@/store/contacts";
import { hasToWriteFirst } from "@/store/contacts/firstWriter";
import { useDistribution } from "@/store/distribution";
import { useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { signMetadata } from "@/store/groups/signing";
import { useIdentity } from "@/store/identity";
import { chooseDecoyPin } from "@/store/lock/decoyPin";
import { judgePin } from "@/store/lock/judgePin";
import { showDecoy, showReal } from "@/store/lock/modeSwitch";
import * as panicConfig from "@/store/lock/panicConfig";
import * as pin from "@/store/lock/pin";
import * as shownPin from "@/store/lock/shownPin";
import { wipeEverything } from "@/store/lock/wiping";
import { useMessages } from "@/store/messages";
import { usePollsStore } from "@/store/polls";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";
import { DEFAULT_POST_OPTIONS, useScheduledMessages } from "@/store/scheduledMessages";
import { stagingFolder } from "@/store/scheduledMessages/posts";
import { isDuress } from "@/store/shownData";
import { useDecoyTor } from "@/store/shownTorConnection";
import { fromB64, fromUtf8, toB64, utf8 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";

// What tests can call in a phone: the functions that the screens call.

/** A store's actions, and its values as they are at the moment of the call. */
const live = <State extends object>(store: { getState(): State }): State =>
  new Proxy({} as State, { get: (_, key) => store.getState()[key as keyof State] });

export const activeCalls = live(useActiveCalls);
export const call = live(useCall);
export const groupCall = live(useGroupCall);
export const connection = live(useConnection);
export const channels = live(useChannels);
export const groups = live(useGroups);
export const polls = live(usePollsStore);
export const contacts = live(useContacts);
export const distribution = live(useDistribution);
export const identity = live(useIdentity);
export const messages = live(useMessages);
export const preferences = live(usePreferences);
export const profiles = live(useProfiles);
export const restoredIdentity = live(useRestoredIdentity);
export const scheduled = live(useScheduledMessages);

export * as db from "@/db/local";
export * as homeRelay from "@/net/homeRelay";
export * as mailbox from "@/net/mailboxId";
export { BG_NOTIFICATION_TASK } from "@/notifications/backgroundReconnect";
export { MAILBOX_WAKE_TASK, registerMailboxWakeTask } from "@/notifications/mailboxWake";
export * as push from "@/notifications/push";
export { SCHEDULED_SENDER_TASK } from "@/notifications/scheduledSender";
export * as unifiedPushChoice from "@/notifications/unifiedPushChoice";
export { startTask } from "@/platform/backgroundTasks/index.node";
export { bootPlatform } from "@/platform/boot";
export { copySensitiveText } from "@/platform/clipboard/copying";
// The phone's own side of the app.
export { copyElsewhere, paste } from "@/platform/clipboard/index.node";
export { setFault } from "@/platform/faults";
export { files } from "@/platform/files";
export { startHeadlessTask } from "@/platform/headlessTasks/index.node";
export { launcherIcon } from "@/platform/launcherIcon";
export { pressNotification } from "@/platform/notifications/index.node";
export { secureStore } from "@/platform/secureStore";
export { setTorTroubles } from "@/platform/tor/troubles";
export { installDistributors } from "@/platform/unifiedPush/index.node";
export { stripVideoMetadata } from "@/platform/videoTrim";
export { searchGifs } from "@/screens/media/gif/search";
export { recentSearches } from "@/screens/search/recentSearches";
export { startOver } from "@/shell/lockedStorage";
export * as client from "@/socket/client";
export { sendDeleteForEveryone } from "@/socket/controlMessages";
export { isToldRootInUse } from "@/socket/mailbox/toldRoot";
export { isMailboxAuthed } from "@/socket/mailboxSocket";
export * as outbox from "@/socket/outbox";
export { boot } from "@/start/boot";
export { deleteChat } from "@/store/deleteChat";
export { deleteProfiles, resumeRelay } from "@/store/deleteProfiles";
export { chooseTorConnection } from "@/store/shownTorConnection";
export { getOrCreateDID } from "@/web3/did";
export { hasToWriteFirst, resolveMedia, stagingFolder };

export const spokenLanguage = (): string => i18n.language;
export const shownTorChoice = (): string =>
  (isDuress() ? useDecoyTor : useTorConnection).getState().mode;

export const lock = {
  ...pin,
  ...panicConfig,
  ...shownPin,
  judgePin,
  showDecoy,
  showReal,
  wipeEverything,
  chooseDecoyPin,
};

/** As the lock screen does for the duress PIN, and then for the real one, on a slow phone. */
export async function setDuress(duressActive: boolean): Promise<void> {
  usePreferences.setState({ duressActive });
  await usePreferences.getState().hydrate();
  await pause(300);
  await useIdentity.getState().hydrate();
  await useContacts.getState().hydrate();
  useMessages.setState({ byChat: {}, loadedChats: {}, previews: {}, pinnedMsg: {}, drafts: {} });
  await useMessages.getState().loadChatList();
}

const PASSPHRASE = "a horse in the rain";

/** What the file holds that the backup screen shares. */
export async function backUp(): Promise<BackupEnvelope> {
  const { uri } = await writeBackup(PASSPHRASE);
  return JSON.parse(fromUtf8(await files.readBytes(uri)));
}

/** Whether this contact has told in which mailboxes it looks. A list that has run out names none. */
export const knowsMailboxes = async (orvelId: string): Promise<boolean> => {
  const { list } = await loadToldMailboxes(orvelId);
  return list !== null && !hasRunOut(list);
};

/** Gives the Orvel ID; "" when the present identity stays. */
export async function restore(
  envelope: BackupEnvelope,
  { passphrase = PASSPHRASE, mayReplace = false } = {},
): Promise<string> {
  const restored = await restoreBackup(envelope, passphrase, async () => mayReplace);
  return restored?.orvelId ?? "";
}

/** What is in such a file. */
export const openBackup = (envelope: BackupEnvelope) => decryptBackup(envelope, PASSPHRASE);

export { recoveryPhrase };

export const restoreFromPhrase = async (
  phrase: string,
  mayReplace = false,
  mayBeUnknown = false,
): Promise<string> =>
  (await restorePhrase(
    phrase.split(" "),
    async () => mayReplace,
    async () => mayBeUnknown,
  )) ?? "";

/** What the own QR code says. Only a relay of one's own, and the mailboxes there, have to be told. */
export async function ownCode(): Promise<string> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  const relay = getHomeRelay();
  const mailboxRootB64 = relay && (await getOwnMailboxRootB64());
  return encodeIdentityQR({ ...identity, relay, mailboxRootB64 });
}

/** As the screen that reads such a code. */
export async function scanCode(code: string): Promise<void> {
  const address = parseIdentityQR(code);
  if (!address) throw new Error(`no identity code: ${code}`);
  const { orvelId, publicKeyB64, relay, mailboxRootB64 } = address;
  const { addFromQR } = useContacts.getState();
  const added = await addFromQR(orvelId, publicKeyB64, null, relay, mailboxRootB64);
  if (added.kind !== "mitm_detected") introduceTo(added.contact);
}

async function recipient(orvelId: string) {
  const { identity } = useIdentity.getState();
  const contact = await findContact(orvelId);
  if (!identity || !contact) throw new Error(`no identity, or no contact ${orvelId}`);
  const recipientPublicKey = fromB64(contact.publicKeyB64);
  return { identity, recipientOrvelId: orvelId, recipientPublicKey };
}

/** As the chat screen sends a text. Gives the message's id; fails when the first attempt does. */
export async function write(
  orvelId: string,
  text: string,
  replyToId?: string,
  messageId = randomUuid(),
): Promise<string> {
  // The screen has the contact at hand. Here it is looked up, and the next text must not be faster.
  const found = await inTurn(locks.sendingTo(orvelId), () => recipient(orvelId));
  const message = { ...found, messageId };
  await sendMessage({ ...message, plaintext: text, replyToId });
  return message.messageId;
}

/** As the broadcast screen does. Gives how many it counts as sent. */
export async function broadcast(members: readonly string[], text: string): Promise<number> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  const outcomes: boolean[] = [];
  await sendToMany({ identity, members, text, onSettled: (isSent) => outcomes.push(isSent) });
  return outcomes.filter(Boolean).length;
}

/** Whatever another app than ours might send, in the session that is there. */
export async function sendPayload(orvelId: string, payload: object | string, id = randomUuid()) {
  const { identity } = useIdentity.getState();
  const contact = await findPeer(orvelId);
  if (!identity || !contact) throw new Error(`no identity, or no contact ${orvelId}`);
  const message = { id, recipientOrvelId: orvelId, recipientPublicKeyB64: contact.publicKeyB64 };
  const content = typeof payload === "string" ? payload : JSON.stringify(payload);
  await encryptAndDeliver({ ...message, payload: content }, identity);
}

/** What this phone would send to the group now, with other content. */
export async function groupPayloadOf(groupId: string, content: GroupContent, change: object = {}) {
  const { identity } = useIdentity.getState();
  const group = await getGroup(groupId);
  if (!identity || !group) throw new Error("no identity, or no group");
  const next = { ...group, ...change };
  const signed = { ...next, ...signMetadata(identity, next) };
  return JSON.parse(await groupPayload(identity, signed, content, "avatarImage" in change));
}

/** As the form that makes a group. Gives its id. */
export async function makeGroup(name: string, others: readonly string[]): Promise<string> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  const members = [identity.orvelId, ...others];
  const { id } = await useGroups.getState().createGroup(name, members, "#05b875");
  await writeToGroup(id, `Group created: ${name}`);
  return id;
}

export async function writeToGroup(
  groupId: string,
  plaintext: string,
  pollId?: string,
  bubbleId = pollId,
) {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  await sendGroupMessage({ identity, groupId, plaintext, pollId, bubbleId });
}

/** Of a peer's messages, those that were noted here by one of these names. `ids`: as they are at the peer. */
async function findNoted(
  peerId: string,
  ids: readonly string[],
  nameOf: (envelopeId: string) => string,
): Promise<string[]> {
  const { identity } = useIdentity.getState();
  const namesOf = (id: string) => [id, groupMessageId(id, identity?.orvelId ?? "")].map(nameOf);
  const { handled } = await loadPeerStateForAll(peerId, ids.flatMap(namesOf));
  return ids.filter((id) => namesOf(id).some((name) => handled.has(name)));
}

/** Those that couldn't be read here. */
export const unreadable = (peerId: string, ids: readonly string[]): Promise<string[]> =>
  findNoted(peerId, ids, missedName);

/** Those that have come, also where they have disappeared since. */
export const handled = (peerId: string, ids: readonly string[]): Promise<string[]> =>
  findNoted(peerId, ids, (envelopeId) => envelopeId);

/** As a tap on an option of a poll. */
export async function vote(groupId: string, pollMessageId: string, optionIndex: number) {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  const cast = usePollsStore
    .getState()
    .castVote(identity.orvelId, pollMessageId, optionIndex, optionIndex + 1);
  if (cast) await sendGroupVote({ identity, groupId, pollMessageId, optionIndex, ...cast });
}

/** As the chat screen sends pictures, videos, voice notes and files. */
export async function sendDraft(chatId: string, draft: MediaDraft): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  await sendMedia({ identity, chatId, draft });
}

/** Several files in one message, each with its MIME type. */
export async function sendFiles(
  chatId: string,
  items: readonly Pick<PickedItem, "uri" | "type" | "fileName">[],
): Promise<void> {
  const attachments = items.map((item) => {
    return { ...item, type: attachmentTypeOf(item), mimeType: item.type };
  });
  await sendDraft(chatId, { type: "file", body: "", attachments });
}

/** As the screen for what can be opened once. */
export async function sendOnce(
  orvelId: string,
  item: Omit<ViewOnceItem, "identity" | "contact">,
): Promise<void> {
  const { identity } = useIdentity.getState();
  const contact = await findContact(orvelId);
  if (!identity || !contact) throw new Error(`no identity, or no contact ${orvelId}`);
  await sendViewOnce({ ...item, identity, contact });
}

/** As the screen that shows such an item, while it is open. Gives the photo. */
export async function openOnce(chatId: string, messageId: string, mediaUri: string) {
  const { uri } = await openItem(chatId, messageId, mediaUri, false);
  return uri && files.readBytes(uri);
}

/** The content of every attachment in a chat, oldest first; null for what doesn't open. */
export async function openMedia(chatId: string): Promise<(Uint8Array | null)[]> {
  const attachments = (await loadMessagesByChat(chatId)).flatMap((one) => one.attachments ?? []);
  return Promise.all(
    attachments.map(async ({ uri }) => {
      const path = await resolveMedia(uri);
      return path === null ? null : files.readBytes(path);
    }),
  );
}

/** As the chat screen after a long press on the send button. */
export async function schedule(orvelId: string, plaintext: string, sendAt: number): Promise<void> {
  const { identity, recipientPublicKey } = await recipient(orvelId);
  const recipientPublicKeyB64 = toB64(recipientPublicKey);
  await useScheduledMessages.getState().scheduleMessage({
    identity,
    recipientOrvelId: orvelId,
    recipientPublicKeyB64,
    plaintext,
    sendAt,
  });
}

/** As the page for it does. Null stands for the official relay. */
export async function moveTo(onion: string | null): Promise<MigrationResult> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  return migrateHomeRelay(onion === null ? null : { onion }, identity);
}

/** As the page for them does. */
export const { knownDevices } = linkedDevices;
export const linkDesktop = (pubKey: string) => linkedDevices.linkDesktop(ownIdentity(), pubKey);
export const fetchDevices = () => linkedDevices.fetchDevices(ownIdentity());
export const revokeDevice = (id: string) => linkedDevices.revokeDevice(ownIdentity(), id);

function ownIdentity() {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  return identity;
}

/** With everything that a post can have, every week. */
export async function schedulePost(
  groupId: string,
  plaintext: string,
  sendAt: number,
): Promise<void> {
  const folder = stagingFolder("scheduledposts");
  const [imagePath, filePath] = [`${folder}post_a.jpg`, `${folder}post_b.txt`];
  await files.writeBytes(imagePath, new Uint8Array([0xff, 0xd8, 0xff]));
  await files.writeBytes(filePath, utf8("The plan"));
  await useScheduledMessages.getState().scheduleGroupPost({
    groupId,
    plaintext,
    sendAt,
    options: {
      ...DEFAULT_POST_OPTIONS,
      pinned: true,
      repeatWeekly: true,
      imagePath,
      filePath,
      fileName: "plan.txt",
      poll: { question: "Well?", options: ["yes", "no"] },
      linkUrl: "https://a.example",
    },
  });
}

/** As the chat screen does when it is opened. */
export async function openChat(chatId: string): Promise<void> {
  const { loadChat, markRead } = useMessages.getState();
  const received = (await loadChat(chatId)).filter(({ direction }) => direction === "in");
  await markRead(chatId);
  if (!usePreferences.getState().readReceipts) return;
  sendReadReceipts(
    chatId,
    received.map(({ id }) => id),
  );
}

/** As someone does who scrolls through a chat and taps on every message that has failed. */
export async function retryFailed(chatId: string): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  const { loadChat, loadOlder } = useMessages.getState();
  await loadChat(chatId);
  while (useMessages.getState().hasOlder[chatId]) await loadOlder(chatId);
  for (const { id, deliveryStatus } of useMessages.getState().byChat[chatId] ?? []) {
    if (deliveryStatus === "failed") await retryFailedMessage(identity, chatId, id);
  }
}

/** Ends when a chat's newest message is this one. */
export const isNewest = (chatId: string, text: string): Promise<void> =>
  new Promise((resolve) => {
    const isThere = () => useMessages.getState().previews[chatId]?.body === text;
    if (isThere()) return resolve(); // the message can be faster than the call
    const stop = useMessages.subscribe(() => {
      if (!isThere()) return;
      stop();
      resolve();
    });
  });

/** What stands in a chat, oldest first. */
export const texts = async (chatId: string): Promise<string[]> =>
  (await loadMessagesByChat(chatId)).map(({ body }) => body);

export * from "./appCalls";
export * from "./appChannels";
export * from "./appFloods";
export { countWrites, dieAfter, fillDiskAfter, sayFreeBytes } from "./lastWrite";
export * from "./overhearing";
export * from "./passingOn";
