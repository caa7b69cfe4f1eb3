/*
 * Fills the general link sheet with a channel's words: a message that names the channel, and a
 * hint for when the link doesn't open, built from the labels that lead to joining.
 */
import { useTranslation } from "react-i18next";
import { ShareLinkSheet } from "@/components/ShareLinkSheet";

interface ShareChannelSheetProps {
  visible: boolean;
  onClose: () => void;
  title: string;
  link: string;
  /** Of the channel. */
  name: string;
}

export function ShareChannelSheet({ name, ...sheet }: ShareChannelSheetProps) {
  const { t: translate } = useTranslation();
  return (
    <ShareLinkSheet
      {...sheet}
      shareMessage={translate("channels.shareMessage", { name })}
      ifNotOpened={translate("invite.ifNotOpened", {
        way: `${translate("channels.segChannels")} → ${translate("channels.joinLinkBtn")}.`,
      })}
    />
  );
}
