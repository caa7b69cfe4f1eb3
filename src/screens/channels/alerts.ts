import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { rememberShownData } from "@/store/shownData";
import { isRecord } from "@/utils/json";
import { messageOf } from "@/utils/messageOf";

/** What a relay says of a channel. The same words mean other things elsewhere. */
const REFUSALS = new Map([
  ["banned", "channels.banned"],
  ["not_found", "channels.elsewhere"],
  ["post_lost", "channels.postLost"],
  ["channel_gap", "channels.gap"],
  ["bad_delivery_token", "channels.linkOutdated"],
]);

export function channelReasonOf(error: unknown): string {
  const message = messageOf(error);
  const refusal = REFUSALS.get(message);
  if (refusal) return i18n.t(refusal);
  return reasonOf(/^pubchannel:\w+_timeout$/.test(message) ? "offline" : error);
}

/**
 * Gives whether the work has succeeded, and says why if it hasn't: it failed, or gave a failure. Nobody
 * hears of it in another profile, or in the decoy. `title` is a key, and `unnamed` one for a failure
 * without a reason.
 */
export async function orTell(
  title: string,
  work: () => Promise<unknown>,
  unnamed = "channels.unknownError",
): Promise<boolean> {
  const isStillShown = rememberShownData();
  const tell = (error: unknown) => {
    if (isStillShown())
      themedAlert(i18n.t(title), error ? channelReasonOf(error) : i18n.t(unnamed));
    return false;
  };
  try {
    const result = await work();
    return isRecord(result) && result.ok === false ? tell(result.error) : true;
  } catch (error) {
    return tell(error);
  }
}

/**
 * By an invite link. Says how it went, unless the user is in: then it gives the channel's id. False:
 * the link can be mended and tried again.
 */
export async function joinByLink(link: string): Promise<string | boolean> {
  const { identity } = useIdentity.getState();
  if (!identity) return false;
  const isStillShown = rememberShownData();
  let joined = null as string | null;
  const join = async () => {
    const result = await useChannels.getState().joinViaInvite(link, identity);
    if (result.ok && !result.applied) joined = result.channelId;
    return result;
  };
  if (!(await orTell("channels.joinFailed", join, "channels.invalidInvite"))) return false;
  if (!isStillShown()) return true; // it opens nothing among other data
  if (!joined) themedAlert(i18n.t("channels.applySentTitle"), i18n.t("channels.applySentDesc"));
  return joined ?? true;
}
