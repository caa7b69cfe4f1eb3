/*
 * Edits name, colour and photo as a draft and stores them together. useLook keeps the draft, which
 * the field, the photo buttons and the discs change part by part; save hands it to updateProfile,
 * and cancel puts the stored values back. The draft belongs to this component and not to the open
 * sheet, so it has to be undone by hand when the sheet is given up.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { Avatar } from "@/components/Avatar";
import { BottomSheet } from "@/components/BottomSheet";
import { DialogButtons } from "@/components/DialogButtons";
import { FieldLabel } from "@/components/FieldLabel";
import { ScrollView } from "@/components/lists";
import { PhotoButtons } from "@/components/PhotoButtons";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useLatestState } from "@/components/useLatestState";
import { colourKey } from "@/i18n/colourKey";
import { useIdentity } from "@/store/identity";
import { AVATAR_PALETTE, DISPLAY_NAME_MAX_LEN } from "@/store/profiles";
import { useTheme } from "@/theme";
import { ColorDiscs } from "../ColorDiscs";
import { forgetUnusedPhoto, useOwnPhoto } from "./useOwnPhoto";

/**
 * Seven, to fill exactly the one row that perRow={7} lays out below.
 */
const COLORS = AVATAR_PALETTE.slice(0, 7);

interface Look {
  displayName: string;
  avatarColor: string;
  /**
   * Null means no photo; the button to remove it is then left out.
   */
  avatarImage: string | null;
}

/** What is being changed. It starts anew whenever something else is stored. */
function useLook() {
  // Selected one by one, because the effect below compares these values. An object put together in
  // one selector would be new each time, and the effect would then overwrite the draft although
  // nothing stored had changed.
  const displayName = useIdentity((s) => s.displayName);
  const avatarColor = useIdentity((s) => s.avatarColor);
  const avatarImage = useIdentity((s) => s.avatarImage);
  const [look, setLook, latest] = useLatestState<Look>({ displayName, avatarColor, avatarImage });
  useEffect(
    () => setLook({ displayName, avatarColor, avatarImage }),
    [setLook, displayName, avatarColor, avatarImage],
  );
  return {
    look,
    latest,
    // Laid over latest.current and not over look: a callback from an earlier render would spread
    // an old look and lose what was typed since. With the name "Ann" in the draft, change({
    // avatarImage }) replaces the photo and keeps "Ann".
    change: (part: Partial<Look>) => setLook({ ...latest.current, ...part }),
    undo: () => setLook({ displayName, avatarColor, avatarImage }),
  };
}

export function EditProfileSheet({ visible, onClose }: { visible: boolean; onClose: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const publicKeyB64 = useIdentity((s) => s.identity?.publicKeyB64);
  const { look, latest, change, undo } = useLook();
  const [isSaving, setSaving] = useState(false);
  // A finished photo only enters the draft, like a typed name; the profile gets it with save.
  const photo = useOwnPhoto(visible && !isSaving, (avatarImage) => change({ avatarImage }));

  const cancel = () => {
    // A running save closes the sheet itself or reports its failure. Closing in between would undo
    // the draft while it is being stored.
    if (isSaving) return;
    forgetUnusedPhoto(look.avatarImage);
    undo();
    onClose();
  };
  const save = async () => {
    // Read when save is called, so the last keystroke counts even if this function comes from an
    // earlier render.
    const { displayName, avatarColor, avatarImage } = latest.current;
    const name = displayName.trim();
    // A name of nothing but spaces is trimmed to "" and refused. This comes before
    // setSaving(true), so there is no flag to take back on this way out.
    if (!name) return themedAlert(translate("common.error"), translate("profile.nameEmpty"));
    setSaving(true);
    try {
      await useIdentity.getState().updateProfile(name, avatarColor, avatarImage);
      forgetUnusedPhoto(avatarImage);
      onClose();
      themedAlert(translate("profile.profileSaved"), translate("profile.profileSavedDesc"));
    } catch {
      // onClose has been passed over when updateProfile fails, so the sheet stays open for another
      // try.
      themedAlert(translate("common.error"), translate("profile.saveError"));
    }
    // Needed after success too: the component can stay mounted while the sheet is hidden, and a
    // flag left on would make cancel do nothing at the next opening.
    setSaving(false);
  };

  // While the photo hook offers cancelCrop, closing the sheet ends only the cropping and leads
  // back to the fields. Without it, closing means cancel and gives up the draft.
  return (
    <BottomSheet
      t={t}
      visible={visible}
      title={translate("profile.editProfile")}
      onClose={photo.cancelCrop ?? cancel}
      cover={photo.cropper}
    >
      <ScrollView
        alwaysBounceVertical={false}
        contentContainerStyle={styles.fields}
        style={styles.scroll}
      >
        <View style={styles.photo}>
          <Avatar
            t={t}
            size={72}
            name={look.displayName}
            color={look.avatarColor}
            photoUri={look.avatarImage}
            seed={publicKeyB64}
          />
          <PhotoButtons
            t={t}
            onChoose={(source) => void photo.choose(source)}
            onRemove={look.avatarImage ? () => change({ avatarImage: null }) : undefined}
          />
        </View>
        <TextField
          t={t}
          keyboard="name"
          enterKeyHint="done"
          label={translate("profile.visibleName")}
          placeholder={translate("profile.namePlaceholder")}
          maxLength={DISPLAY_NAME_MAX_LEN}
          value={look.displayName}
          onChange={(displayName) => change({ displayName })}
        />
        <FieldLabel t={t} text={translate("profile.profileColor")} />
        <ColorDiscs
          colors={COLORS}
          perRow={7}
          size={32}
          ring={2}
          chosen={look.avatarColor}
          onChoose={(avatarColor) => change({ avatarColor })}
          labelOf={(color) =>
            translate("createProfile.colorA11y", { color: translate(colourKey(color)) })
          }
          mark={<View style={styles.dot} />}
        />
      </ScrollView>
      <DialogButtons t={t} busy={isSaving} onCancel={cancel} onDone={() => void save()} />
    </BottomSheet>
  );
}

/**
 * The scroll area doesn't grow but may shrink, so the sheet is as high as its fields need, and in
 * a low window the fields scroll while the buttons below them stay.
 */
const styles = StyleSheet.create({
  scroll: { flexGrow: 0, flexShrink: 1 },
  fields: { gap: 14 },
  photo: { flexDirection: "row", alignItems: "center", gap: 16 },
  dot: { width: 8, height: 8, borderRadius: 4, backgroundColor: "#ffffff" },
});
