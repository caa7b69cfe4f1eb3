/*
 * Offers a menu for sharing an invitation, with or without the user's own link. Both entries build
 * their text with buildInviteMessage and pass it to shareText; only the first hands over the link.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { FloatingMenu } from "@/components/FloatingMenu";
import { Icon } from "@/components/Icon";
import { encodeIdentityLink } from "@/net/inviteLinks";
import { shareText } from "@/platform/share/shareText";
import { useTheme } from "@/theme";
import { buildInviteMessage } from "./buildInviteMessage";
import { useOwnLink } from "./ownAddress";

interface InviteFriendSheetProps {
  visible: boolean;
  onClose: () => void;
}

export function InviteFriendSheet({ visible, onClose }: InviteFriendSheetProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // There may be no link yet. The menu then has only the anonymous entry, so the other can't be
  // pressed without one.
  const link = useOwnLink(encodeIdentityLink);
  const withContact = {
    key: "withContact",
    icon: <Icon name="Link" color={t.text} />,
    label: translate("invite.withContact"),
    onPress: () => void shareText({ message: buildInviteMessage(translate, link), url: link }),
  };
  const anonymous = {
    key: "anonymous",
    icon: <Icon name="EyeOff" color={t.text} />,
    label: translate("invite.anonymous"),
    // Neither call gets the link. Passing it here would tell who the user is, against what the
    // label promises.
    onPress: () => void shareText({ message: buildInviteMessage(translate) }),
  };
  return (
    <FloatingMenu
      t={t}
      visible={visible}
      onClose={onClose}
      title={translate("invite.title")}
      topContent={
        <AppText t={t} kind="secondary" style={styles.note}>
          {translate("invite.privacyNote")}
        </AppText>
      }
      items={link ? [withContact, anonymous] : [anonymous]}
    />
  );
}

const styles = StyleSheet.create({ note: { paddingHorizontal: 20, paddingVertical: 14 } });
