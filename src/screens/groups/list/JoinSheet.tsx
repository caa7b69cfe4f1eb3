/*
 * Shows a sheet with a field for an invite link and passes the invite found in it to `onInvite`.
 * Opening and closing is up to the parent, also after a link was accepted.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { AppText } from "@/components/AppText";
import { BottomSheet } from "@/components/BottomSheet";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useWriting } from "@/components/useWriting";
import { findGroupInvite, type ParsedGroupInvite } from "@/net/inviteLinks";
import { useTheme } from "@/theme";

interface JoinSheetProps {
  visible: boolean;
  onClose: () => void;
  onInvite: (invite: ParsedGroupInvite) => void;
}

/** Takes the link to a group that somebody has sent another way. */
export function JoinSheet({ visible, onClose, onInvite }: JoinSheetProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const link = useWriting();
  // Holds `visible` as of the last render, so that a change can be noticed while rendering. React
  // then renders again at once with the new state, before anything stale is painted, and the
  // comparison keeps this from looping. The field is emptied on opening, not on closing.
  const [wasVisible, setWasVisible] = useState(visible);
  if (visible !== wasVisible) {
    setWasVisible(visible);
    if (visible) link.write("");
  }
  const read = () => {
    // Reads the text at the moment of the press, and the link may stand among other words. If none
    // is found, the sheet stays open with the text still there to correct.
    const invite = findGroupInvite(link.current());
    if (invite) onInvite(invite);
    else {
      themedAlert(
        translate("groups.joinByLinkInvalidTitle"),
        translate("groups.joinByLinkInvalidDesc"),
      );
    }
  };
  return (
    <BottomSheet
      t={t}
      visible={visible}
      onClose={onClose}
      title={translate("groups.joinByLinkTitle")}
    >
      <AppText t={t} color={t.textDim}>
        {translate("groups.joinByLinkModalDesc")}
      </AppText>
      <TextField
        t={t}
        keyboard="code"
        placeholder={translate("groups.joinByLinkPlaceholder")}
        {...link.field}
        onSubmit={read}
      />
      <PrimaryButton t={t} label={translate("groups.joinByLinkBtn")} onPress={read} />
    </BottomSheet>
  );
}
