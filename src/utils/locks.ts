import { getActiveDbSlot } from "./slots";

/**
 * Every lock that `inTurn` takes, in their order: whoever holds one may wait for those further down,
 * but never for itself or one further up, or both wait for good. What is begun under a lock, and not
 * waited for, may take any.
 */
export const locks = {
  identityReset: lock("identity reset"),
  wipe: lock("wipe"),
  profileSwitch: lock("profile switch"),
  newProfile: lock("new profile"),

  /** While what was scheduled for one recipient leaves. */
  scheduledTo: (recipientId: string) => ownLock("scheduled to", recipientId),
  profileBroadcast: () => ownLock("profile broadcast"),
  /** By the host of a foreign relay; empty for the own one. */
  outboxFor: (relay: string) => lock("outbox", relay),
  /** While messages that have waited leave: new ones go after them. */
  outboxTo: (peerId: string) => ownLock("outbox to", peerId),
  /** Until a message has its place in the outbox: it leaves later. */
  sendingTo: (peerId: string) => ownLock("sending to", peerId),
  /** Boxes that don't open with the key of a known sender. */
  unopenedBoxes: () => ownLock("unopened boxes"),
  callsOf: (peerId: string) => ownLock("calls of", peerId),
  /** For messages of a peer that has opened too many sessions. */
  restOf: (peerId: string) => ownLock("rest of", peerId),
  /** Only by way of `withSessionLock`, which knows who holds it already. */
  sessionWith: (peerId: string) => ownLock("session with", peerId),
  /** Changes to one group: none waits for the network. */
  group: (groupId: string) => ownLock("group", groupId),
  contact: (orvelId: string) => ownLock("contact", orvelId),
  messagesOf: (chatId: string) => ownLock("messages of", chatId),
  changesIn: (chatId: string) => ownLock("changes in", chatId),
  mediaOf: (chatId: string) => ownLock("media of", chatId),
  /** Until the next download of what nobody has asked for begins: all chats share the room. */
  unaskedMedia: () => ownLock("unasked media"),

  /** While one is on its way, the next waits: it names the one before. */
  postsTo: (channelId: string) => ownLock("posts to", channelId),
  feedOf: (channelId: string) => ownLock("feed of", channelId),
  channelNotifications: lock("channel notifications"),
  /** All profiles share it. */
  manifestOf: (channelId: string) => lock("manifest of", channelId),

  homeRelay: (slot: string) => lock("home relay", slot),
  prekeys: (slot: string) => lock("prekeys", slot),
  /** The list of the items that are named after ids. */
  idItems: lock("items of ids"),
  /** By its name in the secure store. A list's is held while the items that it names are written. */
  item: (name: string) => lock("item", name),
  prekeyMirror: (slot: string) => lock("prekey mirror", slot),
  vault: (slot: string) => lock("vault", slot),
  /**
   * Two connections that find a database's file empty each seal it with a salt of its own, and the
   * slower one is refused. Whoever holds it still waits for the `item` of that database's key.
   */
  openingOf: (slot: string) => lock("opening of", slot),
  /** While an item and its copy are read or written. */
  copyOf: (name: string) => lock("copy of", name),
  torTransport: lock("tor transport"),
  mediaSealing: lock("media sealing"),
  mediaOpening: lock("media opening"),
  microphone: lock("microphone"),
  databaseOpening: lock("database opening"),
};

/** Made only here. */
export type Lock = string & { readonly isLock: true };

function lock(...name: string[]): Lock {
  return name.join(" ") as Lock;
}

/** The active profile's: work for the same peer in another one doesn't wait for it. */
function ownLock(...name: string[]): Lock {
  return lock(getActiveDbSlot(), ...name);
}
