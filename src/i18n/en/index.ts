/*
 * Merges the English texts of the separate topic modules into one table.
 */
import { calls } from "./calls";
import { channels } from "./channels";
import { chats } from "./chats";
import { contacts } from "./contacts";
import { groups } from "./groups";
import { identity } from "./identity";
import { lock } from "./lock";
import { media } from "./media";
import { network } from "./network";
import { notifications } from "./notifications";
import { privacy } from "./privacy";
import { sendingLater } from "./sendingLater";
import { shell } from "./shell";

/**
 * The spreads are shallow: if two modules shared a top-level key, the later one would replace the
 * whole group of the earlier, so each key belongs in one module.
 */
export const en = {
  ...shell,
  ...notifications,
  ...chats,
  ...sendingLater,
  ...identity,
  ...contacts,
  ...media,
  ...groups,
  ...channels,
  ...calls,
  ...privacy,
  ...lock,
  ...network,
};
