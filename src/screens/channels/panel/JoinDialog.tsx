import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { DialogCard } from "@/components/DialogCard";
import { OverlayModal } from "@/components/OverlayModal";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { useMounted } from "@/components/useMounted";
import { useTheme } from "@/theme";
import { inviteLinkIn } from "@/utils/channelInvite";
import { joinByLink } from "../alerts";

interface JoinDialogProps {
  onClose: () => void;
  onJoined: (channelId: string) => void;
}

/** Takes the link to a channel that somebody has sent another way. */
export function JoinDialog({ onClose, onJoined }: JoinDialogProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [link, setLink] = useState("");
  const [isBusy, setBusy] = useState(false);
  const mounted = useMounted();
  const written = link.trim();
  const join = async () => {
    if (!written || isBusy) return;
    setBusy(true);
    const joined = await joinByLink(inviteLinkIn(link));
    if (!mounted.current) return; // closed meanwhile
    setBusy(false);
    if (joined) onClose();
    if (typeof joined === "string") onJoined(joined);
  };
  return (
    <OverlayModal visible onClose={onClose}>
      <Pressable
        aria-label={translate("common.cancel")}
        onPress={onClose}
        style={StyleSheet.absoluteFill}
      />
      <DialogCard t={t}>
        <AppText t={t} kind="heading">
          {translate("channels.joinTitle")}
        </AppText>
        <TextField
          t={t}
          autoFocus
          keyboard="code"
          placeholder={translate("channels.joinPlaceholder")}
          value={link}
          onChange={setLink}
          onSubmit={() => void join()}
        />
        <PrimaryButton
          t={t}
          label={translate("channels.join")}
          disabled={!written}
          busy={isBusy}
          onPress={() => void join()}
        />
      </DialogCard>
    </OverlayModal>
  );
}
