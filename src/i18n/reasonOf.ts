/*
 * Turns whatever was thrown into a sentence for the user. An error that already carries such a
 * sentence passes through; otherwise the message is looked up as a whole among the known codes,
 * then searched for signs that nobody answered, and at last gets the general text. The translation
 * happens at the call, so the result is in the language set at that moment and doesn't follow a
 * later change.
 */
import { messageOf } from "@/utils/messageOf";
import { WordedError } from "@/utils/wordedError";
import { i18n } from "./translator";

const OFFLINE = "failures.offline";

/** What a person can do something about, by the code that was thrown. */
const TEXT_KEYS = new Map(
  Object.entries({
    offline: OFFLINE,
    not_connected: OFFLINE,
    no_socket: OFFLINE,
    socket_unavailable: OFFLINE,
    tor_unavailable: OFFLINE,
    rekey_offline: OFFLINE,
    prekeys_fetch_failed: OFFLINE,
    zero_trust_blocked: "chat.zeroTrustBlock",
    media_missing: "failures.fileMissing",
    file_not_found: "failures.fileMissing",
    file_too_large: "groupPosts.fileTooBigTitle",
    file_type_not_allowed: "failures.fileType",
    text_too_long: "failures.textTooLong",
    too_large: "failures.textTooLong",
    microphone_silent: "voiceRecorder.noAnswer",
    recording_replaced: "voiceRecorder.replaced",
    nothing_recorded: "voiceRecorder.nothing",
    no_prekeys: "chat.contactNotReady",
    no_signing_key: "chat.contactNotReady",
    contact_blocked: "chat.blockedContact",
    contact_not_found: "chat.contactNotFound",
    first_message_offline: "chat.firstNeedsConnection",
    gif_too_large: "chat.gifTooLarge",
    gif_download_failed: "chat.gifFailed",
    group_removed: "failures.groupLeft",
    group_not_found: "failures.groupLeft",
    group_admins_only: "failures.adminsOnly",
    group_member_limit: "groupAdmin.memberLimitReached",
    group_name_too_long: "groups.errorNameTooLong",
    duplicate_name: "channels.duplicateName",
    empty_name: "channels.nameMissing",
    not_owner: "channels.ownerOnly",
    not_subscribed: "channels.notFollowed",
    channel_busy: "channels.busy",
    bad_invite: "channels.invalidInvite",
    pubkey_mismatch: "channels.linkOutdated",
    cek_mismatch: "channels.linkOutdated",
    "No space left on device": "failures.noSpace",
    "Cannot change profiles in this mode.": "failures.notInThisMode",
    "Incorrect passphrase or corrupted backup": "backup.wrongPassphrase",
    "Backup payload schema mismatch": "backup.notValidBackup",
  }),
);

/** Within whatever the step that failed has made of it: nobody has answered. */
const NO_ANSWER =
  /\[tor\] |relay_unreachable|transport_unavailable|operation has timed out|Network request failed/;

/** Why something has failed, in the user's language. A program's own words say nothing to people. */
export function reasonOf(error: unknown): string {
  // Has to come first: this message is meant for people, and as it is no known code it would end
  // as the general text.
  if (error instanceof WordedError) return error.message;
  const message = messageOf(error);
  // "Failed to upload media: blob_pow_failed: relay_unreachable" is no key of the map, but
  // contains relay_unreachable and so counts as offline. The pattern has no g flag, so no position
  // is carried from one call to the next.
  const otherwise = NO_ANSWER.test(message) ? OFFLINE : "failures.unknown";
  // An exact code wins over the pattern, and only a message equal to a key in full is found.
  return i18n.t(TEXT_KEYS.get(message) ?? otherwise);
}
