import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";

type Failure = { ok: false; error?: string };

/** `title` is a key. */
export const alertFailure = (title: string, { error }: Failure): void =>
  themedAlert(i18n.t(title), error ? reasonOf(error) : i18n.t("channels.unknownError"));

export const alertError = (title: string, error: unknown): void =>
  themedAlert(i18n.t(title), reasonOf(error));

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
      result.error ? reasonOf(result.error) : i18n.t("channels.invalidInvite"),
    );
  } catch (error) {
    alertError("channels.joinFailed", error);
  }
  return false;
}
