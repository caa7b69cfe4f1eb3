import { isRecord } from "@/utils/json";

/** What a notification carries, and gives back when it is pressed. Each kind has its own fields. */
export interface NotificationData {
  /** The sender, or the caller. */
  fromOrvelId?: string;
  isGroup?: boolean;
  groupId?: string;
  /** Of the message that it shows, and disappears with. */
  messageId?: string;
  /** "call", "missed_call" or "group_call_channel"; missing for messages. */
  type?: string;
  isVideo?: boolean;
  callId?: string;
  channelId?: string;
  isChannel?: boolean;
  appUpdate?: boolean;
  /** "wakeup" or "call_wakeup": from outside, only to wake the app. */
  kind?: string;
  /** The profile slot that it was shown for. */
  profile?: string;
}

/** What a tap opens. */
export type NotificationOpenTarget =
  { orvelId: string } | { groupId: string } | { channelId: string };

const FIELDS: Record<keyof NotificationData, "string" | "boolean"> = {
  fromOrvelId: "string",
  isGroup: "boolean",
  groupId: "string",
  messageId: "string",
  type: "string",
  isVideo: "boolean",
  callId: "string",
  channelId: "string",
  isChannel: "boolean",
  appUpdate: "boolean",
  kind: "string",
  profile: "string",
};

const isField = ([name, value]: [string, unknown]): boolean =>
  name in FIELDS && typeof value === FIELDS[name as keyof NotificationData];

/** Leaves out what no notification of this app carries. */
export const parseNotificationData = (value: unknown): NotificationData =>
  isRecord(value) ? Object.fromEntries(Object.entries(value).filter(isField)) : {};

export function resolveNotificationOpenTarget(
  data: NotificationData | null | undefined,
): NotificationOpenTarget | null {
  if (!data) return null;
  const { isChannel, channelId, isGroup, groupId, fromOrvelId } = data;
  if (isChannel) return channelId ? { channelId } : null;
  if (isGroup) return groupId ? { groupId } : null;
  return fromOrvelId ? { orvelId: fromOrvelId } : null;
}

/** The chat that it tells of. */
export const chatIdOf = ({
  isGroup,
  groupId,
  fromOrvelId,
}: NotificationData): string | undefined => (isGroup ? groupId : fromOrvelId);

export const isWakeUp = (kind: string | undefined): boolean =>
  kind === "wakeup" || kind === "call_wakeup";
