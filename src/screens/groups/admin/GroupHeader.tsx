/*
 * Shows a group's picture and name at the top of its page, and lets those with the right change
 * them. Changes go straight to the groups store, and the new picture or name comes back through
 * the group prop. A failed removal or rename is told in an alert. The name swaps between plain
 * text and a field, and the field's draft is dropped when it closes.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { GroupAvatar } from "@/components/GroupAvatar";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { ImageViewerModal } from "@/components/ImageViewerModal";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useWriting } from "@/components/useWriting";
import i18n from "@/i18n";
import { reasonOf } from "@/i18n/reasonOf";
import { useGroups } from "@/store/groups";
import { isGroupIcon } from "@/store/groups/icons";
import { isNameTooLong } from "@/store/groups/name";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";
import { useGroupPhoto } from "../useGroupPhoto";

/**
 * Uses the i18n instance rather than the hook, because it stands outside any component and may run
 * long after the tap.
 */
const tellFailure = (error: unknown): void => themedAlert(i18n.t("common.error"), reasonOf(error));

interface GroupHeaderProps {
  group: Group;
  mayEdit: boolean;
}

export function GroupHeader({ group, mayEdit }: GroupHeaderProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isViewing, setViewing] = useState(false);
  // Taken from getState since an action is all that is needed here; the header does not subscribe
  // to the store.
  const { updateGroupAvatar } = useGroups.getState();
  const picture = group.avatarImage;
  // The same field holds either a photo or one of the built-in group icons. An icon counts as a
  // picture that can be removed, but there is nothing to view full size.
  const canView = picture !== undefined && !isGroupIcon(picture);
  const photo = useGroupPhoto({
    title: translate("groupAdmin.changeAvatar"),
    onPhoto: (uri) => updateGroupAvatar(group.id, uri),
  });
  // Asks first, and passes null to clear the picture. The store is called from the destructive
  // button alone, so cancelling changes nothing.
  const removePhoto = () =>
    themedAlert(translate("groupAdmin.removePhotoTitle"), translate("groupAdmin.removePhotoDesc"), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate("groupAdmin.removePhoto"),
        style: "destructive",
        onPress: () => void updateGroupAvatar(group.id, null).catch(tellFailure),
      },
    ]);
  // Shared by the camera button and by the picture itself when it can't be viewed.
  const change = () => void photo.choose("gallery");
  // A tap on the picture opens a photo if there is one and otherwise starts a change. For someone
  // without the right to edit, a group with an icon or no picture therefore has a disabled
  // picture, while a photo can still be viewed. The viewer is open whenever images is not null, so
  // it also closes if the photo is removed meanwhile.
  return (
    <View style={styles.header}>
      <View style={styles.picture}>
        <Pressable
          role="button"
          aria-label={translate(canView ? "groupAdmin.viewPhoto" : "groupAdmin.changeAvatar")}
          disabled={!canView && !mayEdit}
          onPress={canView ? () => setViewing(true) : change}
        >
          <GroupAvatar t={t} group={group} size={96} />
        </Pressable>
        {mayEdit ? (
          <View style={[styles.camera, { backgroundColor: t.surface, borderColor: t.border }]}>
            <IconButton
              t={t}
              icon="Camera"
              size={18}
              label={translate("groupAdmin.changeAvatar")}
              onPress={change}
            />
          </View>
        ) : null}
      </View>
      <Name group={group} mayEdit={mayEdit} />
      <AppText t={t} kind="label" color={t.accent} style={styles.centred}>
        {translate("groupAdmin.e2eeGroupBadge", { count: group.members.length })}
      </AppText>
      {mayEdit && picture ? (
        <Pressable role="button" onPress={removePhoto} style={styles.remove}>
          <AppText t={t} color={t.danger}>
            {translate("groupAdmin.removePhoto")}
          </AppText>
        </Pressable>
      ) : null}
      <ImageViewerModal
        t={t}
        images={isViewing && picture ? [picture] : null}
        onClose={() => setViewing(false)}
      />
      {photo.cropper}
    </View>
  );
}

function Name({ group, mayEdit }: GroupHeaderProps) {
  const { t } = useTheme();
  const [isEditing, setEditing] = useState(false);
  // Both conditions are needed: if the right to edit is withdrawn while the field is open, the
  // plain name comes back and the draft is gone.
  if (isEditing && mayEdit) return <NameField group={group} onDone={() => setEditing(false)} />;
  return (
    <Pressable
      role={mayEdit ? "button" : undefined}
      disabled={!mayEdit}
      onPress={() => setEditing(true)}
      style={styles.name}
    >
      <AppText t={t} kind="title" numberOfLines={4} style={styles.centred}>
        {group.name}
      </AppText>
      {mayEdit ? <Icon name="Pencil" size={16} color={t.textDim} /> : null}
    </Pressable>
  );
}

/**
 * Mounted afresh for each edit, so the draft starts from the name as it is at that moment.
 */
function NameField({ group, onDone }: { group: Group; onDone: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [before] = useState(group.name); // somebody else may give a new one meanwhile
  const written = useWriting(before);
  // Serves both the keyboard's submit and the check button.
  const submit = () => {
    const name = written.current().trim();
    // The length is judged after trimming, so spaces at the ends don't count. A name that is too
    // long leaves the field open with its text, because onDone has not been called yet.
    if (isNameTooLong(name)) {
      return themedAlert(translate("common.error"), translate("groups.errorNameTooLong"));
    }
    // The field closes without waiting for the store. If the rename fails, the old name is still
    // shown and an alert gives the reason.
    onDone();
    // Compared with the name at the start, not the current one. Say the field opened on "Chess"
    // and somebody renames the group to "Go": confirming an untouched "Chess" sends nothing, and
    // "Go" stands. An empty name is treated as giving up the edit.
    if (!name || name === before) return;
    useGroups.getState().renameGroup(group.id, name).catch(tellFailure);
  };
  return (
    <TextField
      t={t}
      autoFocus
      {...written.field}
      onSubmit={submit}
      aria-label={translate("groups.nameLabel")}
      trailing={
        <IconButton t={t} icon="Check" label={translate("common.confirm")} onPress={submit} />
      }
      style={styles.field}
    />
  );
}

const styles = StyleSheet.create({
  header: { alignItems: "center", gap: 10, paddingVertical: 8 },
  picture: { marginBottom: 8 },
  camera: { position: "absolute", right: -14, bottom: -10, borderWidth: 1, borderRadius: 24 },
  name: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    minHeight: 48,
    paddingHorizontal: 16,
  },
  field: { alignSelf: "stretch" },
  centred: { flexShrink: 1, textAlign: "center" },
  remove: { minHeight: 44, justifyContent: "center" },
});
