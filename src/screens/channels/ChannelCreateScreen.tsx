/*
 * Collects the name, description, type and picture of a new channel and creates it through the
 * channel store. A successful creation yields an invite, and setting it opens the share sheet over
 * the form. Closing that sheet is what calls onCreated, so the user leaves with the link having
 * been shown. Without success the form stays as it is.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { hashLocalFile } from "@/api/channelAvatars";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { FieldLabel } from "@/components/FieldLabel";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PhotoButtons } from "@/components/PhotoButtons";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { useWriting } from "@/components/useWriting";
import type { ChannelType } from "@/crypto/publicChannelStore";
import { useGroupPhoto } from "@/screens/groups/useGroupPhoto";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { orTell } from "./alerts";
import { ShareChannelSheet } from "./ShareChannelSheet";
import { TypeChoice } from "./TypeChoice";

interface ChannelCreateScreenProps {
  onBack: () => void;
  /** The user has seen the new channel's link. */
  onCreated: () => void;
}

/**
 * Both limits go to the fields as maxLength and thus apply to the text before it is trimmed.
 */
const MAX_NAME = 64;
const MAX_DESCRIPTION = 140;

export function ChannelCreateScreen({ onBack, onCreated }: ChannelCreateScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const identity = useIdentity((s) => s.identity);
  const name = useWriting();
  const description = useWriting();
  const [channelType, setType] = useState<ChannelType>("open");
  const [avatar, setAvatar] = useState<string | null>(null);
  // Null until the channel exists; the share sheet is visible as soon as this is set.
  const [invite, setInvite] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  // A ref changes at once, whereas isBusy changes with the next render. Two quick presses would
  // both get past a check of the state and create two channels.
  const isCreating = useRef(false);
  const photo = useGroupPhoto({ title: translate("channels.channelPhoto"), onPhoto: setAvatar });
  // For drawing: it feeds the avatar and the sheet, while create reads the fields anew.
  const trimmed = name.text.trim();

  const create = async () => {
    if (isCreating.current) return;
    isCreating.current = true;
    setBusy(true);
    await orTell("channels.createFailed", async () => {
      // The hash is taken here, of the picture finally chosen, and inside the callback, so that
      // orTell covers its failure as well. Without a picture the spread below adds neither field
      // to the draft.
      const picture = avatar
        ? { avatarUri: avatar, avatarHash: await hashLocalFile(avatar) }
        : undefined;
      // Read after the wait for the hash, through current() and not from the render in which the
      // button was pressed.
      const texts = { name: name.current().trim(), description: description.current().trim() };
      const draft = { ...texts, channelType, ...picture };
      const result = await useChannels.getState().createChannel(draft);
      // Anything but ok leaves the invite null and the sheet closed; orTell gets the result in
      // both cases.
      if (result.ok) setInvite(result.invite);
      return result;
    });
    // Released once orTell is through, so the form can be sent again after a refusal.
    isCreating.current = false;
    setBusy(false);
  };

  // A name of blanks trims to nothing and keeps the button disabled, as does a missing identity.
  // While the name is blank the avatar uses a fixed seed.
  return (
    <Page t={t} title={translate("channels.newChannel")} onBack={onBack}>
      <View style={styles.look}>
        <Avatar t={t} size={64} photoUri={avatar} name={trimmed} seed={trimmed || "new-channel"} />
        <PhotoButtons
          t={t}
          onChoose={(source) => void photo.choose(source)}
          onRemove={avatar ? () => setAvatar(null) : undefined}
        />
      </View>
      <TextField
        t={t}
        label={translate("channels.nameLabel")}
        placeholder={translate("channels.namePlaceholder")}
        maxLength={MAX_NAME}
        {...name.field}
      />
      <TextField
        t={t}
        multiline
        label={translate("channels.descLabel")}
        placeholder={translate("channels.descPlaceholder")}
        maxLength={MAX_DESCRIPTION}
        {...description.field}
      />
      <View style={styles.types}>
        <FieldLabel t={t} text={translate("channels.typeLabel")} />
        <TypeChoice t={t} value={channelType} onChange={setType} />
      </View>
      <View style={styles.note}>
        <Icon name="Lock" size={14} color={t.textDim} />
        <AppText t={t} kind="secondary" style={styles.noteText}>
          {translate("channels.encryptNote")}
        </AppText>
      </View>
      <PrimaryButton
        t={t}
        label={translate("channels.create")}
        disabled={() => !name.current().trim() || !identity}
        busy={isBusy}
        onPress={() => void create()}
      />
      {photo.cropper}
      <ShareChannelSheet
        visible={invite !== null}
        link={invite ?? ""}
        title={translate("channels.shareTitle")}
        name={trimmed}
        onClose={onCreated}
      />
    </Page>
  );
}

const styles = StyleSheet.create({
  look: { flexDirection: "row", alignItems: "center", gap: 16 },
  types: { gap: 8 },
  note: { flexDirection: "row", gap: 8, paddingHorizontal: 4 },
  noteText: { flex: 1 },
});
