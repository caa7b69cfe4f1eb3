/** As its line in a chat says. That can come from a peer, with any words. */
interface ToldCall {
  status: string;
  media: string;
}

/** Of an own call, and of a received one. */
const KEYS = {
  missed: ["chat.callNoAnswer", "chat.missedCall"],
  declined: ["chat.callDeclinedByThem", "chat.declinedCall"],
  failed: ["call.failedTitle", "call.failedTitle"],
  video: ["chat.videoCallMade", "chat.videoCall"],
  audio: ["chat.voiceCallMade", "chat.voiceCall"],
} as const;

const UNANSWERED = ["missed", "declined", "failed"] as const;

const unansweredAs = ({ status }: Pick<ToldCall, "status">) =>
  UNANSWERED.find((one) => one === status);

export const isUnanswered = (call: Pick<ToldCall, "status">): boolean =>
  unansweredAs(call) !== undefined;

/** What a call is called, in its chat and in the list of chats. */
export function callKey(call: ToldCall, isOwn: boolean) {
  const [own, received] = KEYS[unansweredAs(call) ?? (call.media === "video" ? "video" : "audio")];
  return isOwn ? own : received;
}
