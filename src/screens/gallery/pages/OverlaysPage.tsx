/*
 * Offers a button for each kind of overlay and for each sound, and opens the overlay asked for.
 * Alerts are started by a call and need no state here. The other overlays are part of the page and
 * are shown by comparing one state value with their own name. Closing sets that value to null, and
 * the crop dialog also hands back a picture, which then appears on the page.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { AvatarCropModal } from "@/components/AvatarCropModal";
import { ContactPickerSheet } from "@/components/ContactPickerSheet";
import { DialogButtons } from "@/components/DialogButtons";
import { DialogCard } from "@/components/DialogCard";
import { FloatingMenu } from "@/components/FloatingMenu";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { OverlayModal } from "@/components/OverlayModal";
import { ShareLinkSheet } from "@/components/ShareLinkSheet";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { SoundFX } from "@/sound/soundFX";
import type { ThemePalette } from "@/theme";
import { samplePicture } from "../samplePicture";

/**
 * The size is written twice: once to make the picture and once to tell the crop dialog about it.
 * Both must agree, here 1200 by 800, a picture wider than it is high.
 */
const PICTURE = { imageUri: samplePicture(1200, 800), imageWidth: 1200, imageHeight: 800 };
const LINK =
  "https://corvane.example/a#v1/04H-MASW-9NF6/ASNFZ4mrze8BI0VniavN7wEjRWeJq83vASNFZ4mrze8%3D";

/**
 * The place in the array ends the ID, so Alice gets 04H-MASW-9NF0 and Bob 04H-MASW-9NF1. The name
 * fills the key field as well, which is enough for a picker that only lists people.
 */
const PEOPLE = ["Alice", "Bob"].map((name, place) => {
  return { orvelId: `04H-MASW-9NF${place}`, publicKeyB64: name, name, verified: true, addedAt: 0 };
});

const nothing = () => {};

export function OverlaysPage({ t }: { t: ThemePalette }) {
  const { t: text } = useTranslation();
  // One value for all overlays instead of a flag for each, so two of them can't be open at once.
  // Null means that none is.
  const [open, setOpen] = useState<"menu" | "dialog" | "link" | "people" | "crop" | null>(null);
  // Undefined until a crop has been confirmed, and until then no avatar is drawn. Cancelling later
  // leaves the last picture in place.
  const [cropped, setCropped] = useState<string>();
  // Kept by the page and not by the dialog. Both dialog buttons only close it, so the typed text
  // is there again when it is opened the next time.
  const [typed, setTyped] = useState("");
  const close = () => setOpen(null);

  // `as const` keeps the style as the literal "cancel"; without it the type would widen to string
  // and no longer name one of the button styles.
  const cancel = { text: text("common.cancel"), style: "cancel" } as const;
  const remove = { text: text("common.delete"), style: "destructive" } as const;
  // The keys become the labels of the buttons that open the alerts. "Alert with two buttons" is
  // also used by the delete item of the floating menu, so renaming it means changing both places.
  // The first alert passes no buttons at all, and the other two pass the cancel button at
  // different places, first of two and last of three.
  const alerts = {
    "Alert with one button": () =>
      themedAlert(text("common.error"), text("lockConfig.pinMismatch")),
    "Alert with two buttons": () =>
      themedAlert(text("lockConfig.deletePinAlertTitle"), text("lockConfig.deletePinAlertMsg"), [
        cancel,
        remove,
      ]),
    "Alert with three buttons": () =>
      themedAlert(text("lockConfig.disablePanicTitle"), text("lockConfig.disablePanicMsg"), [
        { text: text("common.save") },
        remove,
        cancel,
      ]),
  };
  // The sound buttons come from the entries of SoundFX, so a new sound gets its button by itself.
  // `void` drops what `play` returns, so the press handler gives nothing back. The overlays stand
  // in the tree all the time and only their `visible` changes. Picking a person closes the sheet
  // and does nothing with the choice.
  return (
    <View style={styles.page}>
      {Object.entries(alerts).map(([label, show]) => (
        <GhostButton key={label} t={t} label={label} onPress={show} />
      ))}
      <GhostButton t={t} label="Floating menu" onPress={() => setOpen("menu")} />
      <GhostButton t={t} label="Dialog with a field" onPress={() => setOpen("dialog")} />
      <GhostButton t={t} label="Link to share" onPress={() => setOpen("link")} />
      <GhostButton t={t} label="Contacts to choose from" onPress={() => setOpen("people")} />
      <GhostButton t={t} label="Avatar crop" onPress={() => setOpen("crop")} />
      <View style={styles.sounds}>
        {Object.entries(SoundFX).map(([name, play]) => (
          <GhostButton key={name} t={t} full={false} label={name} onPress={() => void play()} />
        ))}
      </View>
      {cropped ? <Avatar t={t} size={96} photoUri={cropped} /> : null}
      <FloatingMenu
        t={t}
        visible={open === "menu"}
        onClose={close}
        title="Alice"
        subtitle={text("keys.keyStatusActive")}
        topContent={
          <AppText t={t} kind="title" role="none" style={styles.reactions}>
            👍 ❤️ 😂 😮 🙏
          </AppText>
        }
        items={[
          {
            key: "pin",
            icon: <Icon name="Pin" color={t.text} />,
            label: text("lockConfig.changePin"),
            onPress: nothing,
          },
          {
            key: "explain",
            icon: <Icon name="Info" color={t.text} />,
            label: text("lockConfig.sameAsDecoy"),
            onPress: nothing,
          },
          {
            key: "delete",
            icon: <Icon name="Trash" color={t.danger} />,
            label: text("common.delete"),
            danger: true,
            onPress: alerts["Alert with two buttons"],
          },
        ]}
      />
      <OverlayModal visible={open === "dialog"} onClose={close}>
        <DialogCard t={t}>
          <AppText t={t} kind="heading">
            {text("backup.setPassTitle")}
          </AppText>
          <AppText t={t} color={t.textDim}>
            {text("backup.setPassDesc")}
          </AppText>
          <TextField t={t} autoFocus value={typed} onChange={setTyped} />
          <DialogButtons t={t} onCancel={close} onDone={close} />
        </DialogCard>
      </OverlayModal>
      <ShareLinkSheet visible={open === "link"} onClose={close} link={LINK} />
      <ContactPickerSheet
        t={t}
        visible={open === "people"}
        contacts={PEOPLE}
        title={text("attach.shareContactTitle")}
        emptyText={text("attach.shareContactEmpty")}
        trailingIcon="send"
        onClose={close}
        onPick={close}
      />
      <AvatarCropModal
        t={t}
        visible={open === "crop"}
        {...PICTURE}
        title={text("profile.adjustPhoto")}
        confirmLabel={text("common.confirm")}
        cancelLabel={text("common.cancel")}
        onConfirm={(uri) => {
          // Keeps the address of the cut picture before closing, and the avatar on the page then
          // shows it.
          setCropped(uri);
          close();
        }}
        onCancel={close}
      />
    </View>
  );
}

/**
 * The sounds wrap onto further lines, because their number and the length of their names aren't
 * fixed here.
 */
const styles = StyleSheet.create({
  page: { padding: 16, gap: 12 },
  sounds: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
  reactions: { padding: 14, textAlign: "center" },
});
