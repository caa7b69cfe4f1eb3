/** What phones tell each other of calls. The relay passes each on as an event of this name. */
export const CALL_SIGNAL_EVENTS = [
  "call:invite:v2",
  "call:answer:v2",
  "call:ice:v2",
  "call:hangup:v2",
  "group_call:accept",
  "group_call:decline",
  "group_call:offer",
  "group_call:answer",
  "group_call:ice",
  "group_call:channel",
  "group_call:hangup",
] as const;

export type CallSignalEvent = (typeof CALL_SIGNAL_EVENTS)[number];
