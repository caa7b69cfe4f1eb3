import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { messageOf } from "@/utils/messageOf";

type Failure = { ok: false; error?: string };

/** `title` is a key. The error is shown as it is. */
export const alertFailure = (title: string, { error }: Failure): void =>
  themedAlert(i18n.t(title), error ?? i18n.t("channels.unknownError"));

export const alertError = (title: string, error: unknown): void =>
  themedAlert(i18n.t(title), messageOf(error) || i18n.t("channels.unknownError"));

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
    themedAlert(i18n.t("channels.joinFailed"), result.error ?? i18n.t("channels.invalidInvite"));
  } catch (error) {
    alertError("channels.joinFailed", error);
  }
  return false;
}
