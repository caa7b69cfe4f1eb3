/*
 * Shows the active profile and leads to what can be done with it. One value, open, names the
 * overlay on display, so two can never be up together and a single close serves them all. The card
 * and the sections below it read their data from the stores themselves and get little more than
 * callbacks from the screen. Other screens are reached through the callbacks in the props, and
 * those for the account rows are passed on to AccountSection in one bundle.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { BackButton } from "@/components/BackButton";
import { Icon } from "@/components/Icon";
import { ImageViewerModal } from "@/components/ImageViewerModal";
import type { IconName } from "@/components/icons";
import { ScrollView } from "@/components/lists";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { copySensitiveText } from "@/platform/clipboard/copying";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { type ThemePalette, useTheme, VAULT_DARK } from "@/theme";
import { DeleteAccountModal } from "./DeleteAccountModal";
import { EditProfileSheet } from "./profile/EditProfileSheet";
import { askToCreateIdentity } from "./profile/newIdentity";
import { PhotoVisibility } from "./profile/PhotoVisibility";
import { StatusDialog } from "./profile/StatusDialog";
import { useDid } from "./useDid";

interface ProfileScreenProps {
  onBack: () => void;
  onAppIcon: () => void;
  onKeys: () => void;
  onDevices: () => void;
  onExport: () => void;
  onProfileSwitcher: () => void;
  /**
   * Has no row of its own on this screen; it goes to the deletion dialog, which offers a backup
   * before a removal.
   */
  onBackup: () => void;
}

/**
 * The overlays that share the one state. Null, outside this type, means that none is open.
 */
type Open = "edit" | "status" | "photo" | "deletion";

/** The active profile as others see it, and what can be done with it. */
export function ProfileScreen({ onBack, onAppIcon, onBackup, ...account }: ProfileScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  // Decides what a tap on the avatar does: with a photo the viewer opens, without one the edit
  // sheet does.
  const avatarImage = useIdentity((s) => s.avatarImage);
  const [open, setOpen] = useState<Open | null>(null);
  const close = () => setOpen(null);
  // The viewer gets an image only while "photo" is open and the image still exists. Should the
  // photo go away meanwhile, it receives null and not a list with an empty entry.
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        big
        title={translate("profile.title")}
        left={<BackButton t={t} onPress={onBack} />}
      />
      <ScrollView contentContainerStyle={{ paddingBottom: bottom + 24 }}>
        <ProfileCard
          onEdit={() => setOpen("edit")}
          onPhoto={() => setOpen(avatarImage ? "photo" : "edit")}
        />
        <StatusSection onPress={() => setOpen("status")} />
        <DidSection />
        <Section
          t={t}
          label={translate("profile.visibilitySection")}
          hint={translate("profile.visibilityHint")}
        >
          <PhotoVisibility />
        </Section>
        <Section t={t} label={translate("profile.appearanceSection")}>
          <Row
            t={t}
            noBorder
            icon={<Icon name="Palette" color={t.textDim} />}
            label={translate("profile.appIcon")}
            sub={translate("profile.appIconSub")}
            onPress={onAppIcon}
          />
        </Section>
        <AccountSection {...account} onDelete={() => setOpen("deletion")} />
      </ScrollView>
      <EditProfileSheet visible={open === "edit"} onClose={close} />
      <StatusDialog visible={open === "status"} onClose={close} />
      <ImageViewerModal
        t={t}
        images={open === "photo" && avatarImage ? [avatarImage] : null}
        onClose={close}
      />
      <DeleteAccountModal visible={open === "deletion"} onClose={close} onOpenBackup={onBackup} />
    </View>
  );
}

/** The first colour of new profiles is the dark palette's accent: on white nobody can read it. */
const legible = (color: string, t: ThemePalette): string =>
  color === VAULT_DARK.accent ? t.accent : color;

/**
 * Two separate press targets side by side: the avatar calls onPhoto, the name with the ID calls
 * onEdit. Only the ID's text colour goes through legible; the avatar keeps the stored colour.
 * While there is no identity, the avatar has no seed and dashes take the place of the ID.
 */
function ProfileCard({ onEdit, onPhoto }: { onEdit: () => void; onPhoto: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { identity, displayName, avatarColor, avatarImage } = useIdentity();
  return (
    <View
      style={[
        styles.card,
        { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radius },
      ]}
    >
      <Pressable
        role="button"
        aria-label={translate("profile.viewPhoto")}
        onPress={onPhoto}
        style={({ pressed }) => pressed && styles.pressed}
      >
        <Avatar
          t={t}
          size={56}
          name={displayName}
          color={avatarColor}
          photoUri={avatarImage}
          seed={identity?.publicKeyB64}
        />
      </Pressable>
      <Pressable
        role="button"
        onPress={onEdit}
        style={({ pressed }) => [styles.texts, pressed && styles.pressed]}
      >
        <View style={styles.name}>
          <AppText t={t} kind="heading" role="none" numberOfLines={1} style={styles.shrinks}>
            {displayName}
          </AppText>
          <Icon name="Settings" size={15} color={t.textDim} />
        </View>
        <AppText t={t} kind="mono" color={legible(avatarColor, t)}>
          {identity?.orvelId ?? "— — —"}
        </AppText>
      </Pressable>
    </View>
  );
}

function StatusSection({ onPress }: { onPress: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // An empty string counts as no status: the invitation to add one then appears, in the fainter
  // colour.
  const status = useIdentity((s) => s.profileStatus);
  return (
    <Section t={t} label={translate("profile.statusSection")}>
      <Pressable
        role="button"
        onPress={onPress}
        style={({ pressed }) => [styles.field, pressed && { backgroundColor: t.surface2 }]}
      >
        <AppText t={t} numberOfLines={1} color={status ? t.text : t.textFaint}>
          {status || translate("profile.addStatus")}
        </AppText>
      </Pressable>
    </Section>
  );
}

function DidSection() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const did = useDid(useIdentity((s) => s.identity));
  // Without a DID the whole section is missing, heading included. The return has to stay below the
  // hooks, because React needs them to run in the same order at each render.
  if (!did) return null;
  // The alert repeats the copied DID, so the user can see what is on the clipboard. If copying
  // fails the rejection is swallowed here, and the only sign is that no confirmation appears.
  const copy = () =>
    copySensitiveText(did).then(
      () => themedAlert(translate("profile.didCopied"), did),
      () => {},
    );
  return (
    <Section t={t} label={translate("profile.didSection")} hint={translate("profile.didHint")}>
      <Pressable
        role="button"
        aria-label={translate("profile.copyDid")}
        onPress={() => void copy()}
        style={({ pressed }) => [styles.did, pressed && { backgroundColor: t.surface2 }]}
      >
        <AppText t={t} kind="mono" numberOfLines={2} style={styles.didText}>
          {did}
        </AppText>
        <Icon name="Copy" size={18} color={t.textDim} />
      </Pressable>
    </Section>
  );
}

/**
 * What remains of the screen's props after it has taken out its own three, so the type matches the
 * spread of account. A prop added to the screen turns up here as well, unless it is both
 * destructured there and omitted here.
 */
type AccountSectionProps = Omit<ProfileScreenProps, "onBack" | "onAppIcon" | "onBackup"> & {
  onDelete: () => void;
};

function AccountSection(props: AccountSectionProps) {
  const { onKeys, onDevices, onExport, onProfileSwitcher, onDelete } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Read through the hook, so the rows follow a change while the screen is open. While it is true,
  // the rows for isolated profiles and for a new identity are left out, and the others stay.
  const duressActive = usePreferences((s) => s.duressActive);
  // Both key and sub are full translation keys. A missing sub stays undefined and is not
  // translated, so such a row has no second line.
  const row = (icon: IconName, key: string, onPress: () => void, sub?: string) => (
    <Row
      t={t}
      icon={<Icon name={icon} color={t.textDim} />}
      label={translate(key)}
      sub={sub && translate(sub)}
      onPress={onPress}
    />
  );
  // The last row is written out because the helper above knows neither danger nor noBorder.
  // Creating an identity is the one action that does not come from the props: askToCreateIdentity
  // is called directly.
  return (
    <Section t={t} label={translate("profile.accountSection")}>
      {row("Key", "profile.identitiesAndKeys", onKeys)}
      {row("Monitor", "profile.linkedDevices", onDevices)}
      {row("Download", "dataExport.export", onExport)}
      {duressActive
        ? null
        : row(
            "Layers",
            "profile.isolatedProfiles",
            onProfileSwitcher,
            "profile.isolatedProfilesSub",
          )}
      {duressActive
        ? null
        : row(
            "UserPlus",
            "profile.createIdentity",
            askToCreateIdentity,
            "profile.createIdentitySub",
          )}
      <Row
        t={t}
        danger
        noBorder
        icon={<Icon name="Trash" color={t.danger} />}
        label={translate("profile.deleteIdentity")}
        onPress={onDelete}
      />
    </Section>
  );
}

/**
 * The card has no vertical padding; the minimum height of 88 sits on texts instead, so the press
 * target for editing reaches from edge to edge of the card. With shrinks a long name is cut off
 * rather than pushing the settings icon out of the row, and minWidth 0 lets the DID wrap beside
 * its copy icon.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  card: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    marginHorizontal: 16,
    marginVertical: 10,
    paddingHorizontal: 16,
    borderWidth: 1,
  },
  pressed: { opacity: 0.7 },
  texts: { flex: 1, justifyContent: "center", gap: 2, minHeight: 88, paddingVertical: 12 },
  name: { flexDirection: "row", alignItems: "center", gap: 8 },
  shrinks: { flexShrink: 1 },
  field: { justifyContent: "center", minHeight: 52, paddingHorizontal: 16 },
  did: { flexDirection: "row", alignItems: "center", gap: 12, padding: 16 },
  didText: { flex: 1, minWidth: 0, fontSize: 12, lineHeight: 18 },
});
