/*
 * Draws the top of a channel's page: photo, name, type, owner badge and description. Whether the
 * photo can be changed depends on the signing key, not on the owned flag, which only adds the
 * badge. A press on the photo leads to the viewer, the gallery or a choice of actions. Replacing
 * and removing both run through one helper, which blocks further presses until the work has ended.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { ImageViewerModal } from "@/components/ImageViewerModal";
import { themedAlert } from "@/components/themedAlert";
import { useGroupPhoto } from "@/screens/groups/useGroupPhoto";
import type { SubscribedChannel } from "@/store/channels";
import { removeChannelPhoto, replaceChannelPhoto } from "@/store/channels/ownership";
import { useTheme } from "@/theme";
import { orTell } from "../alerts";
import { TYPE_KEYS } from "../TypeChoice";
import { useChannelAvatar } from "../useChannelAvatar";

interface InfoHeaderProps {
  channel: SubscribedChannel;
  /** Of its owner. */
  signingKey: Uint8Array | null;
}

export function InfoHeader({ channel, signingKey }: InfoHeaderProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { channelId, name, description, channelType, owned, avatarHash } = channel;
  // Without a file there is nothing to view: the press is then disabled for those without the key
  // and goes to the gallery for those with it.
  const file = useChannelAvatar(channelId, avatarHash);
  // The wish to view, not the picture itself. The viewer gets an image only while there is also a
  // file, so it has none to show if the photo goes away meanwhile.
  const [isViewing, setViewing] = useState(false);
  const [isChanging, setChanging] = useState(false);
  // Takes a promise, so the work has already begun when this is called; orTell only waits for it
  // and reports a failure. The busy state ends after either outcome, which makes the photo
  // pressable again.
  const change = async (work: Promise<void>) => {
    setChanging(true);
    await orTell("common.error", () => work);
    setChanging(false);
  };
  // Choosing is started by photo.choose, and the result comes back through onPhoto. The hook's
  // cropper must stay in the tree below for this.
  const photo = useGroupPhoto({
    title: translate("channelInfo.changeAvatar"),
    onPhoto: async (uri) => {
      // The key can be null here as far as the types know, and without it nothing is replaced.
      // Awaiting the change lets the hook know when the replacement has ended.
      if (signingKey) await change(replaceChannelPhoto(channelId, signingKey, uri));
    },
  });

  // A second question after the choice of actions, so that two presses are needed before the photo
  // is deleted.
  const remove = () =>
    themedAlert(
      translate("channelInfo.removePhotoTitle"),
      translate("channelInfo.removePhotoDesc"),
      [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("common.delete"),
          style: "destructive",
          onPress: () => {
            if (signingKey) void change(removeChannelPhoto(channelId, signingKey));
          },
        },
      ],
    );
  // Three cases. Without the key the photo is just viewed. With the key but no photo, viewing and
  // removing make no sense, so the gallery opens directly. With both, the user chooses between
  // viewing, removing and replacing.
  const press = () => {
    if (!signingKey) return setViewing(true);
    if (!file) return void photo.choose("gallery");
    themedAlert(
      translate("channelInfo.avatarActionsTitle"),
      translate("channelInfo.avatarActionsDesc"),
      [
        { text: translate("common.cancel"), style: "cancel" },
        { text: translate("channelInfo.viewPhoto"), onPress: () => setViewing(true) },
        { text: translate("channelInfo.removePhoto"), style: "destructive", onPress: remove },
        {
          text: translate("channelInfo.replacePhoto"),
          onPress: () => void photo.choose("gallery"),
        },
      ],
    );
  };

  return (
    <View style={styles.header}>
      <Pressable
        role="button"
        aria-label={translate(signingKey ? "channelInfo.changeAvatar" : "channelInfo.viewPhoto")}
        aria-busy={isChanging}
        disabled={isChanging || (!signingKey && !file)}
        onPress={press}
      >
        <Avatar t={t} size={76} name={name} seed={channelId} photoUri={file} />
        {signingKey ? (
          <View style={[styles.badge, { backgroundColor: t.accent, borderColor: t.bg }]}>
            {isChanging ? (
              <ActivityIndicator size="small" color={t.accentInk} />
            ) : (
              <Icon name="Image" size={13} color={t.accentInk} />
            )}
          </View>
        ) : null}
      </Pressable>
      <AppText t={t} kind="title" style={styles.centred}>
        {name}
      </AppText>
      <View style={styles.chips}>
        <Icon name="Lock" size={12} color={t.accent} />
        <AppText t={t} kind="label" color={t.accent}>
          {translate("channels.sealed")}
        </AppText>
        <AppText t={t} kind="caption" style={[styles.chip, { borderColor: t.borderStrong }]}>
          {translate(TYPE_KEYS[channelType])}
        </AppText>
        {owned ? (
          <AppText
            t={t}
            kind="caption"
            color={t.accent}
            style={[styles.chip, { borderColor: t.accent }]}
          >
            {translate("channelInfo.ownerBadge")}
          </AppText>
        ) : null}
      </View>
      {description ? (
        <AppText t={t} color={t.textDim} style={styles.centred}>
          {description}
        </AppText>
      ) : null}
      {photo.cropper}
      <ImageViewerModal
        t={t}
        images={isViewing && file ? [file] : null}
        onClose={() => setViewing(false)}
      />
    </View>
  );
}

/**
 * The badge is a circle, as its radius of 14 is half of its 28 points. Its negative offsets let it
 * stick out 2 points past the photo's corner.
 */
const styles = StyleSheet.create({
  header: { alignItems: "center", gap: 10, paddingHorizontal: 16, paddingVertical: 8 },
  badge: {
    position: "absolute",
    right: -2,
    bottom: -2,
    width: 28,
    height: 28,
    borderRadius: 14,
    borderWidth: 2,
    alignItems: "center",
    justifyContent: "center",
  },
  centred: { textAlign: "center" },
  chips: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
  },
  chip: { borderWidth: 1, borderRadius: 10, paddingHorizontal: 8, paddingVertical: 2 },
});
