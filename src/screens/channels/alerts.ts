import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { messageOf } from "@/utils/messageOf";

type Failure = { ok: false; error?: string };

/** What a relay says of a channel. The same words mean other things elsewhere. */
const REFUSALS = new Map([
  ["banned", "channels.banned"],
  ["not_found", "channels.elsewhere"],
  ["post_lost", "channels.postLost"],
  ["bad_delivery_token", "channels.linkOutdated"],
]);

export function channelReasonOf(error: unknown): string {
  const message = messageOf(error);
  const refusal = REFUSALS.get(message);
  if (refusal) return i18n.t(refusal);
  return reasonOf(/^pubchannel:\w+_timeout$/.test(message) ? "offline" : error);
}

/** `title` is a key. */
export const alertFailure = (title: string, { error }: Failure): void =>
  themedAlert(i18n.t(title), error ? channelReasonOf(error) : i18n.t("channels.unknownError"));

export const alertError = (title: string, error: unknown): void =>
  themedAlert(i18n.t(title), channelReasonOf(error));

/**
 * By an invite link. Says how it went, unless the user is in: then it gives the channel's id. False:
 * the link can be mended and tried again.
 */
export async function joinByLink(link: string): Promise<string | boolean> {
  const { identity } = useIdentity.getState();
  if (!identity) return false;
  try {
    const result = await useChannels.getState().joinViaInvite(link, identity);
    if (result.ok && !result.applied) return result.channelId;
    if (result.ok) {
      themedAlert(i18n.t("channels.applySentTitle"), i18n.t("channels.applySentDesc"));
      return true;
    }
    themedAlert(
      i18n.t("channels.joinFailed"),
      result.error ? channelReasonOf(result.error) : i18n.t("channels.invalidInvite"),
    );
  } catch (error) {
    alertError("channels.joinFailed", error);
  }
  return false;
}
