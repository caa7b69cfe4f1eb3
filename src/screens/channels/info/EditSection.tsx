/*
 * Shows a row that opens a sheet in which a channel's name, description and type are edited. The
 * form keeps its own draft, and the store hears of it only on saving. A change to or from the
 * approval type is confirmed first; other changes are saved at once. Success closes the sheet,
 * while failure leaves the form open with the draft in it.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet } from "react-native";
import { BottomSheet } from "@/components/BottomSheet";
import { FieldLabel } from "@/components/FieldLabel";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { PrimaryButton } from "@/components/PrimaryButton";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useWriting } from "@/components/useWriting";
import { type SubscribedChannel, useChannels } from "@/store/channels";
import { useTheme } from "@/theme";
import { orTell } from "../alerts";
import { TYPE_KEYS, TypeChoice } from "../TypeChoice";

const MAX_NAME = 64;
const MAX_DESCRIPTION = 280;

export function EditSection({ channel }: { channel: SubscribedChannel }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The form is mounted only while this is true, so closing the sheet drops the draft and the next
  // opening starts from the channel's current values.
  const [isOpen, setOpen] = useState(false);
  return (
    <Section t={t} label={translate("channelInfo.editSection")}>
      <Row
        t={t}
        noBorder
        icon={<Icon name="Pencil" color={t.textDim} />}
        label={translate("channelInfo.editChannel")}
        onPress={() => setOpen(true)}
      />
      <BottomSheet
        t={t}
        visible={isOpen}
        title={translate("channelInfo.editChannel")}
        onClose={() => setOpen(false)}
      >
        {isOpen ? <EditForm channel={channel} onSaved={() => setOpen(false)} /> : null}
      </BottomSheet>
    </Section>
  );
}

function EditForm({ channel, onSaved }: { channel: SubscribedChannel; onSaved: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const name = useWriting(channel.name);
  const description = useWriting(channel.description);
  const [channelType, setType] = useState(channel.channelType);
  const [isSaving, setSaving] = useState(false);

  const apply = async () => {
    // Set back only on failure. After a success the sheet closes and takes the form with it.
    setSaving(true);
    // The texts are read from the fields at the time of saving, which is after the confirmation if
    // there was one.
    const patch = { name: name.current(), description: description.current(), channelType };
    const { updateChannelInfo } = useChannels.getState();
    const update = () => updateChannelInfo(channel.channelId, patch);
    if (await orTell("common.error", update)) onSaved();
    else setSaving(false);
  };
  const save = () => {
    // Both types are reduced to whether they need approval. From "approval" to another type this
    // gives [true, false], so the user is asked; between two types that are not "approval" it
    // gives [false, false] and saving goes straight ahead.
    const [before, after] = [channel.channelType, channelType].map((type) => type === "approval");
    if (before === after) return void apply();
    const type = translate(TYPE_KEYS[channelType]);
    // The message depends on the direction: moving to approval tells about links already given
    // out, and moving away from it names the new type. Cancelling saves nothing and keeps the
    // draft.
    themedAlert(
      translate("channelInfo.typeChangeConfirmTitle"),
      after
        ? translate("channelInfo.oldLinksStillWork")
        : translate("channelInfo.typeChangeConfirmDesc", { type }),
      [
        { text: translate("common.cancel"), style: "cancel" },
        { text: translate("common.confirm"), onPress: () => void apply() },
      ],
    );
  };
  return (
    <ScrollView contentContainerStyle={styles.form}>
      <TextField
        t={t}
        maxLength={MAX_NAME}
        placeholder={translate("channels.namePlaceholder")}
        {...name.field}
      />
      <TextField
        t={t}
        multiline
        maxLength={MAX_DESCRIPTION}
        placeholder={translate("channels.descPlaceholder")}
        {...description.field}
      />
      <FieldLabel t={t} text={translate("channelInfo.editChannelType")} />
      <TypeChoice t={t} value={channelType} onChange={setType} />
      <PrimaryButton
        t={t}
        label={translate("common.save")}
        disabled={() => !name.current().trim()}
        busy={isSaving}
        onPress={save}
      />
    </ScrollView>
  );
}

const styles = StyleSheet.create({ form: { gap: 14 } });
