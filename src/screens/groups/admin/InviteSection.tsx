/*
 * Offers a group's invite link as a row that opens a share sheet and as a QR code. Both carry the
 * same link, built anew on each render from the group's id, name and admin, so a rename shows up
 * in it at once.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { BrandedQR } from "@/components/BrandedQR";
import { Icon } from "@/components/Icon";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { ShareLinkSheet } from "@/components/ShareLinkSheet";
import { encodeGroupInviteLinkUniversal } from "@/net/inviteLinks";
import { nameInLink } from "@/store/groups/name";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";

const QR_SIZE = 180;

/** The link tells which group it is. It lets nobody in. */
export function InviteSection({ group: { id, name, adminId } }: { group: Group }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isSharing, setSharing] = useState(false);
  // The link names the admin, so without one there is nothing to build and the whole section is
  // left out. The hooks stay above this return to keep their order.
  if (!adminId) return null;
  const link = encodeGroupInviteLinkUniversal({
    groupId: id,
    groupName: nameInLink(name),
    adminId,
  });
  // The hint for a link that does not open is put together from the same translation keys as the
  // groups screen's title and its join button, so it matches what the reader will see there.
  return (
    <Section t={t} label={translate("groupAdmin.inviteLinkSection")}>
      <Row
        t={t}
        icon={<Icon name="Link" color={t.textDim} />}
        label={translate("groupAdmin.shareInviteLink")}
        sub={translate("groupAdmin.shareInviteLinkSub")}
        onPress={() => setSharing(true)}
      />
      <View style={styles.code}>
        <View role="img" aria-label={translate("groupAdmin.inviteQrLabel")} style={styles.plate}>
          <BrandedQR value={link} size={QR_SIZE} />
        </View>
        <AppText t={t} kind="secondary" style={styles.centred}>
          {translate("groupAdmin.inviteQrSub")}
        </AppText>
      </View>
      <ShareLinkSheet
        visible={isSharing}
        onClose={() => setSharing(false)}
        title={translate("groupAdmin.shareInviteLink")}
        link={link}
        ifNotOpened={translate("invite.ifNotOpened", {
          way: `${translate("groups.title")} → ${translate("groups.joinByLink")}.`,
        })}
      />
    </Section>
  );
}

/**
 * The plate is white whatever the theme, and its padding leaves an empty margin: scanners need
 * both contrast and a quiet edge around a QR code.
 */
const styles = StyleSheet.create({
  code: { alignItems: "center", gap: 12, padding: 20 },
  plate: { padding: 14, borderRadius: 16, backgroundColor: "#fff" },
  centred: { textAlign: "center" },
});
