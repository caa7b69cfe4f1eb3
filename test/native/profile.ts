/*
 * Puts enough into a running app that its screens have something to show, using the app's own
 * stores and functions. It needs an identity that was already taken, and a relay within reach for
 * the channel. People come first, because the group, the list and the messages refer to them, and
 * the lock comes last. The function it returns turns a route's name into a route that carries the
 * parameters of them all.
 */
import type { startGroupCall } from "@/calls/group";
import type { createIdentity } from "@/crypto/identity";
import type { Conversation } from "@/screens/chats/chat/conversation";
import type { RouteName, ShellRoute } from "@/shell/routes";
import type { isConnected } from "@/socket/relaySocket";
import type { useChannels } from "@/store/channels";
import type { useContacts } from "@/store/contacts";
import type { useDistribution } from "@/store/distribution";
import type { useGroupCall } from "@/store/groupCall";
import type { useGroups } from "@/store/groups";
import type { useIdentity } from "@/store/identity";
import type { setPIN } from "@/store/lock/pin";
import type { useMessages } from "@/store/messages";
import type { usePreferences } from "@/store/preferences";
import type { Message } from "@/types/message";
import { until } from "../phones/until";
import { pictureOf } from "../pictureOf";
import type { AndroidApp } from "./phone";

/**
 * One picture serves wherever an image is needed, even as the attached file.
 */
const PICTURE = pictureOf(400, 300);

/** One of each form in which a chat shows them. */
const MESSAGES: readonly Partial<Message>[] = [
  { body: "Hello" },
  { body: "Hi", direction: "out", deliveryStatus: "failed" },
  { body: "Gone", deleted: true },
  { body: "", type: "image", mediaUri: PICTURE },
  { body: "", type: "video", mediaUri: "file:///film.mp4" },
  { body: "", type: "audio", mediaUri: "file:///voice.m4a" },
  { body: "report.pdf", type: "file", mediaUri: "file:///report.pdf" },
  {
    body: "",
    attachments: [
      { type: "image", uri: PICTURE },
      { type: "file", uri: PICTURE },
    ],
  },
  { body: "[viewonce]", type: "view_once", mediaUri: PICTURE },
  { body: "[viewonce:audio:3]", type: "view_once", mediaUri: PICTURE },
  { body: "[call:missed:audio:0s]" },
  { body: "[group_invite:group_abcdefghi]" },
  { body: "[join_request:group_abcdefghi:Chess]" },
  { body: "[contact:Carla:ABC-DEFG-HJKM]" },
  { body: "[sticker:vault_hello]" },
];

/**
 * Fills the phone with people, groups and messages, begins a call and sets a lock. Gives what routes
 * are opened with.
 */
export async function fillProfile({ inApp }: AndroidApp) {
  const { identity } = inApp<typeof useIdentity>("useIdentity").getState();
  if (!identity) throw new Error("the phone is new");
  // The other person is a full identity of their own, so that the contact has a real key.
  const person = inApp<typeof createIdentity>("createIdentity")("self");
  const contacts = inApp<typeof useContacts>("useContacts").getState();
  const { contact } = await contacts.addFromQR(person.orvelId, person.publicKeyB64, "Ben");
  const { orvelId: chatId } = contact;
  const { createGroup } = inApp<typeof useGroups>("useGroups").getState();
  // Both members are named, the phone's owner among them.
  const group = await createGroup("Chess", [identity.orvelId, chatId], "#3b82f6");
  await inApp<typeof useDistribution>("useDistribution").getState().create("Chess", [chatId]);
  // The state is asked for again, as a snapshot from before the creation wouldn't hold the new
  // list.
  const [list] = inApp<typeof useDistribution>("useDistribution").getState().lists;

  const { append } = inApp<typeof useMessages>("useMessages").getState();
  // Shared by the messages of both chats, so their ids and not their times tell them apart.
  const createdAt = Date.now();
  for (const target of [chatId, group.id]) {
    // With 15 messages and two chats this makes 30, with ids that run from "<chat> 0" to "<chat>
    // 14".
    for (const [index, message] of MESSAGES.entries()) {
      const fixed = { id: `${target} ${index}`, chatId: target, senderId: chatId, createdAt };
      // Later spreads win: a message may replace the defaults, as "Hi" does with its direction
      // "out", but not its id, chat, sender or time.
      await append({ direction: "in", body: "", ...message, ...fixed });
    }
  }

  // The channel is created through the relay, so the connection has to stand first.
  await until(inApp<typeof isConnected>("isConnected"));
  const { createChannel } = inApp<typeof useChannels>("useChannels").getState();
  const channel = await createChannel({ name: "News", description: "", channelType: "open" });
  // A refusal comes back as a value and not as an exception, and without this check the routes
  // would lack their channel.
  if (!channel.ok) throw new Error(`there is no channel: ${channel.error}`);
  await inApp<typeof startGroupCall>("startGroupCall")(identity, group);
  // Ben is put into the call by hand, since no second phone is there to join it.
  inApp<typeof useGroupCall>("useGroupCall").getState().addParticipant(chatId);
  // The PIN exists before the lock is switched on, so the lock has something to ask for.
  await inApp<typeof setPIN>("setPIN")("1234");
  await inApp<typeof usePreferences>("usePreferences").getState().set("appLockEnabled", true);

  const conversation: Conversation = { kind: "contact", chatId, contact };
  // A superset of what the routes take: each picks its own fields and ignores the rest, which is
  // why the cast below goes through unknown.
  const params = {
    ...{ contact, contactId: chatId, chatId, conversation, group, list, assets: [] },
    ...{ mediaUri: PICTURE, messageId: "none", channelId: channel.channelId },
    ...{ groupId: "group_abcdefghi", groupName: "Chess", adminId: chatId },
  };
  return (name: RouteName) => ({ ...params, name }) as unknown as ShellRoute;
}
