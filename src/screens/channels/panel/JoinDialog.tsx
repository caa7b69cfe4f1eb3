/*
 * Joins a channel from an invite link that is typed or pasted. The text is held by the writing
 * hook behind the field, and the submit key and the button both lead to one join step, which takes
 * the invite out of the text, waits for the answer and then closes the dialog or leaves it open
 * for another try. The parent hears of the close first and gets the channel's ID after it.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { DialogCard } from "@/components/DialogCard";
import { OverlayModal } from "@/components/OverlayModal";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { useMounted } from "@/components/useMounted";
import { useWriting } from "@/components/useWriting";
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
  const link = useWriting();
  const [isBusy, setBusy] = useState(false);
  const mounted = useMounted();
  const isEmpty = () => !link.current().trim();
  const join = async () => {
    // The submit key doesn't pass through the button, so what disables the button is checked here
    // once more.
    if (isEmpty() || isBusy) return;
    setBusy(true);
    const joined = await joinByLink(inviteLinkIn(link.current()));
    if (!mounted.current) return; // closed meanwhile
    setBusy(false);
    if (joined) onClose();
    // Any truthy answer closes the dialog, but only a string is an ID that can be handed on.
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
          {...link.field}
          onSubmit={() => void join()}
        />
        <PrimaryButton
          t={t}
          label={translate("channels.join")}
          disabled={isEmpty}
          busy={isBusy}
          onPress={() => void join()}
        />
      </DialogCard>
    </OverlayModal>
  );
}
