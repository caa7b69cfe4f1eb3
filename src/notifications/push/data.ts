import { isRecord } from "@/utils/json";

const CALLS = ["call", "missed_call", "group_call_channel"] as const;
const WAKE_UPS = ["wakeup", "call_wakeup"] as const;

/** What a notification carries, and gives back when it is pressed. Each kind has its own fields. */
export interface NotificationData {
  /** The sender, or the caller. */
  fromOrvelId?: string;
  isGroup?: boolean;
  groupId?: string;
  /** Of the message that it shows, and disappears with. */
  messageId?: string;
  /** Missing for messages. */
  type?: (typeof CALLS)[number];
  isVideo?: boolean;
  callId?: string;
  channelId?: string;
  isChannel?: boolean;
  appUpdate?: boolean;
  /** From outside, only to wake the app. */
  kind?: (typeof WAKE_UPS)[number];
  /** The profile slot that it was shown for. */
  profile?: string;
}

/** What a tap opens. */
export type NotificationOpenTarget =
  { orvelId: string } | { groupId: string } | { channelId: string };

const FIELDS: Record<keyof NotificationData, "string" | "boolean" | readonly unknown[]> = {
  fromOrvelId: "string",
  isGroup: "boolean",
  groupId: "string",
  messageId: "string",
  type: CALLS,
  isVideo: "boolean",
  callId: "string",
  channelId: "string",
  isChannel: "boolean",
  appUpdate: "boolean",
  kind: WAKE_UPS,
  profile: "string",
};

function isField([name, value]: [string, unknown]): boolean {
  const expected = Object.hasOwn(FIELDS, name) ? FIELDS[name as keyof NotificationData] : [];
  return typeof expected === "string" ? typeof value === expected : expected.includes(value);
}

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
  WAKE_UPS.some((wakeUp) => wakeUp === kind);
