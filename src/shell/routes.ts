/*
 * Types each screen route as its name joined with the data it opens with, all derived from one
 * table of parameters. The navigation stack holds these routes, and the screen table is keyed by
 * the same names, so a name added here without a screen there fails to compile. The id worked out
 * at the end lets the stack drop a repeated push and close what belongs to one contact, group or
 * channel.
 */
import type { Conversation } from "@/screens/chats/chat/conversation";
import type { MultiPreviewAsset } from "@/screens/media/pickedMedia";
import type { DistributionList } from "@/store/distribution";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";

type Nothing = Record<never, never>;

/** The screens above the tabs, each with what it is opened with. */
export interface RouteParams {
  // chats
  chat: { contact: Contact };
  search: Nothing;
  scheduled: { contact: Contact };
  distribution: Nothing;
  broadcast: { list: DistributionList };
  // people
  add: { orvelId?: string };
  scan: Nothing;
  /** Without a contact: the user's own safety words. */
  verify: { contactId?: string };
  contact: { contact: Contact };
  firstContact: { contact: Contact };
  contacts: Nothing;
  ephemeral: { chatId: string };
  blocked: Nothing;
  // the user
  profile: Nothing;
  profileSwitcher: Nothing;
  createProfile: Nothing;
  // media
  attach: { contact: Contact };
  multiPreview: { conversation: Conversation; assets: readonly MultiPreviewAsset[] };
  viewonce: { contact: Contact; mediaUri: string; messageId: string };
  viewoncesend: { contact: Contact };
  location: { contact: Contact };
  // groups
  groupAttach: { group: Group };
  groupChat: { group: Group };
  groupPosts: { group: Group; initialText?: string };
  groupadmin: { group: Group };
  groupJoin: { groupId: string; groupName: string; adminId: string };
  poll: { group: Group };
  // channels
  channelDiscover: Nothing;
  channelCreate: Nothing;
  channelFeed: { channelId: string };
  channelInfo: { channelId: string };
  // calls
  groupCall: Nothing;
  // security and settings
  keys: Nothing;
  backup: Nothing;
  devices: Nothing;
  relay: Nothing;
  torConnection: Nothing;
  lockConfig: Nothing;
  lockSettings: Nothing;
  lock: Nothing;
  panic: Nothing;
  export: Nothing;
  notifs: Nothing;
  appIcon: Nothing;
}

export type RouteName = keyof RouteParams;
export type RouteOf<Name extends RouteName> = { name: Name } & RouteParams[Name];
/**
 * Built name by name and then indexed, so a name stays tied to its own parameters.
 * `RouteOf<RouteName>` would let one screen's name go with another's data.
 */
export type ShellRoute = { [Name in RouteName]: RouteOf<Name> }[RouteName];

/** Tells two screens of one kind apart: what was typed for one contact never shows for another. */
export function targetOf(route: ShellRoute): string {
  if ("conversation" in route) return route.conversation.chatId;
  if ("contact" in route) return route.contact.orvelId;
  if ("group" in route) return route.group.id;
  if ("contactId" in route) return route.contactId ?? "";
  // The screens pass a contact's `orvelId` as this `chatId`, so closing everything of that contact
  // closes this page too.
  if ("chatId" in route) return route.chatId;
  if ("list" in route) return route.list.id;
  if ("channelId" in route) return route.channelId;
  // Routes without a target stay on the stack when the profile changes.
  return "groupId" in route ? route.groupId : "";
}
