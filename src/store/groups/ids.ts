import { ORVEL_ID_RE } from "@/net/relay";
import { isText } from "@/utils/json";

/** Nothing that a peer names can lead to another chat than a group's. */
const GROUP_ID = /^group_[A-Za-z0-9_-]{1,64}$/;

export const isGroupId = (value: unknown): value is string => isText(value) && GROUP_ID.test(value);

/** Only people can be members. */
export const isPersonId = (value: unknown): value is string =>
  isText(value) && ORVEL_ID_RE.test(value);
