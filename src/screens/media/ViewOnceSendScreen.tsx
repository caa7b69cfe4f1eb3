/*
 * Walks the user from choosing an item to handing it to `sendViewOnce`, with `mode` deciding which
 * page is drawn. A photo is picked, shrunk, edited and confirmed, a video is sent straight after
 * picking, and a recording comes from the voice page. All three end in `send`, which runs through
 * the same `work` as the shrinking, so one busy flag and one `stop` serve them all. What
 * `work.newFile()` names belongs to the screen, while what `newItemFile` names goes with the
 * message.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { useWriting } from "@/components/useWriting";
import { randomUuid } from "@/crypto/uuid";
import { reasonOf } from "@/i18n/reasonOf";
import { files } from "@/platform/files";
import { pickers } from "@/platform/pickers";
import { isPickerBusy, withPickingGuard } from "@/platform/pickers/picking";
import { type PickedFile, PickerDeniedError } from "@/platform/pickers/types";
import { pictures } from "@/platform/pictures";
import type { Picture } from "@/platform/pictures/types";
import type { RecordedFile } from "@/platform/recorder/types";
import { stripVideoMetadata } from "@/platform/videoTrim";
import { checkViewOnce, sendViewOnce, type ViewOnceItem } from "@/socket/sendViewOnce";
import { zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { messageOf } from "@/utils/messageOf";
import { usePictureWork } from "./editor/usePictureWork";
import { ConfirmPhoto } from "./viewOnce/ConfirmPhoto";
import { PhotoEditor } from "./viewOnce/PhotoEditor";
import { SelectMedia } from "./viewOnce/SelectMedia";
import { VoiceItem } from "./viewOnce/VoiceItem";

const PHOTO_WIDTH = 1080;
const PHOTO_QUALITY = 0.88;

/**
 * A photo leads from "select" to "edit" and "confirm", a voice note to "audio". A video has no
 * mode of its own: it is prepared and sent while "select" stays beneath the processing layer.
 */
type Mode = "select" | "edit" | "confirm" | "audio";

interface ViewOnceSendScreenProps {
  contact: Contact;
  onBack: () => void;
  /** The item has its bubble in the chat, which tells of all that follows. */
  onSent: () => void;
}

/** Sends a photo, a video or a voice note that can be opened once. */
export function ViewOnceSendScreen({ contact, onBack, onSent }: ViewOnceSendScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [mode, setMode] = useState<Mode>("select");
  // Stays set when the mode changes, so the editor is hidden rather than unmounted and its work is
  // still there on coming back from "confirm". Another photo has another uri, and with it as the
  // key the editor starts afresh.
  const [photo, setPhoto] = useState<Picture | null>(null);
  const [finalUri, setFinalUri] = useState<string | null>(null);
  const caption = useWriting();
  const mounted = useMounted();
  const work = usePictureWork(() =>
    themedAlert(translate("common.error"), translate("viewOnce.processError")),
  );

  // Gives nothing (null or undefined) when the user cancels, when a picker is already open, and
  // when picking fails. A failure has been told by then, so callers just stop on any falsy result.
  const pick = async (open: () => Promise<PickedFile | null | undefined>) => {
    if (isPickerBusy()) return null; // the tile was pressed twice
    const tell = alertAfterWait();
    try {
      const picked = await withPickingGuard(open);
      // If the screen closed while the picker was open, no caller will use the file or remove it,
      // so that happens here.
      if (mounted.current || !picked) return picked;
      await files.remove(picked.uri);
      return null;
    } catch (error) {
      if (error instanceof PickerDeniedError) {
        const text = translate("viewOnce.permissionMessage");
        tell(translate("viewOnce.permissionTitle"), text);
      } else {
        const text = translate("viewOnce.galleryError", { message: reasonOf(error) });
        tell(translate("common.error"), text);
      }
      return null;
    }
  };

  const pickPhoto = async () => {
    // An empty list gives undefined here, which counts as nothing picked.
    const picked = await pick(async () => (await pickers.pickPictures(1))[0]);
    if (!picked) return;
    work.run(async () => {
      const to = work.newFile();
      const options = { quality: PHOTO_QUALITY, to };
      const steps = [{ resizeToWidth: PHOTO_WIDTH }];
      try {
        setPhoto(await pictures.edit(picked.uri, steps, options));
      } finally {
        // The picked file is done with whether the edit worked or not. A failed removal is
        // swallowed, or it would replace the outcome of the edit. When the edit throws, the two
        // steps below are skipped and the page stays at "select".
        await files.remove(picked.uri).catch(() => {});
      }
      // The caption may still hold what was written for an earlier photo.
      caption.write("");
      setMode("edit");
    });
  };

  /** `prepare` gives the file that will belong to the bubble. Until there is one, leaving stops it. */
  const send = (item: Omit<ViewOnceItem, "identity" | "contact" | "uri">, prepare: Prepare) => {
    // Read at the moment of sending. Without an identity nothing is prepared, so no file is left
    // over.
    const { identity } = useIdentity.getState();
    if (!identity) return;
    work.run(async (isWanted) => {
      // Declared outside the `try` so that the `catch` can remove the file. It is still undefined
      // if `prepare` itself failed.
      let uri: string | undefined;
      try {
        uri = await prepare();
        // The user left while the file was being prepared: it has no bubble yet, so it is removed
        // and nothing is sent.
        if (!isWanted()) return await files.remove(uri);
        await untilShown({ ...item, identity, contact, uri });
      } catch (error) {
        // A rejection before the bubble appeared leaves the file without an owner. One that comes
        // after `resolve` no longer gets here, because the promise has settled, and so the
        // bubble's file isn't touched.
        if (uri) await files.remove(uri).catch(() => {});
        if (isWanted()) tellRefusal(error, translate);
        return;
      }
      // The message goes on without the screen, but a user who has left mustn't be moved to
      // another page by it.
      if (isWanted()) onSent();
    });
  };
  const pickVideo = async () => {
    // Asked before the picker opens, so that nobody chooses a film that can't be sent.
    if (zeroTrustBlocks(contact.orvelId)) return themedAlert(translate("chat.zeroTrustBlock"));
    const picked = await pick(() => pickers.pickVideo());
    if (!picked) return;
    send({ kind: "video" }, async () => {
      try {
        await checkViewOnce({ contact, uri: picked.uri }); // a long film would take long for nothing
        const uri = newItemFile("mp4");
        await files.move(await stripVideoMetadata(picked.uri), uri);
        return uri;
      } finally {
        // Runs after a refusal by `checkViewOnce` as well as after a success, when the stripped
        // film already lies in its own file.
        await files.remove(picked.uri).catch(() => {});
      }
    });
  };
  // The recording is copied, not moved, so it still lies there for another try when sending is
  // refused.
  const sendRecording = ({ uri, durationMs }: RecordedFile) =>
    send({ kind: "audio", durationMs }, () => copyForItem(uri, "m4a"));

  return (
    <View style={styles.all}>
      {mode === "select" ? (
        <SelectMedia
          t={t}
          onBack={onBack}
          onPhoto={() => void pickPhoto()}
          onAudio={() => setMode("audio")}
          onVideo={() => void pickVideo()}
        />
      ) : null}
      {photo ? (
        <View style={[styles.all, mode !== "edit" && styles.hidden]}>
          <PhotoEditor
            key={photo.uri}
            t={t}
            photo={photo}
            work={work}
            onBack={() => setMode("select")}
            onDone={(uri) => {
              setFinalUri(uri);
              setMode("confirm");
            }}
          />
        </View>
      ) : null}
      {mode === "confirm" && finalUri ? (
        <ConfirmPhoto
          t={t}
          uri={finalUri}
          caption={caption.field}
          isSending={work.isBusy}
          onBack={() => {
            work.stop();
            setMode("edit");
          }}
          onSend={() =>
            send({ kind: "image", caption: caption.current() }, () => copyForItem(finalUri, "jpg"))
          }
        />
      ) : null}
      {mode === "audio" ? (
        <VoiceItem
          t={t}
          isSending={work.isBusy}
          onBack={() => {
            work.stop();
            setMode("select");
          }}
          onSend={sendRecording}
        />
      ) : null}
      {work.isBusy && (mode === "select" || mode === "edit") ? (
        <View style={[styles.processing, { backgroundColor: t.bg }]}>
          <ActivityIndicator size="large" color={t.accent} />
          <AppText t={t} kind="label">
            {translate("common.processingImage")}
          </AppText>
        </View>
      ) : null}
    </View>
  );
}

/**
 * Resolves to the uri of a file made for this one item. A rejection ends the sending, and its
 * reason is told to the user if the page is still wanted.
 */
type Prepare = () => Promise<string>;

/** Stays as long as the bubble, while everything else that this screen makes goes with the screen. */
const newItemFile = (extension: string): string =>
  `${files.cacheDirectory}viewonce_${randomUuid()}.${extension}`;

/**
 * Each call makes a new name, so a second try after a refusal never meets the file of the first.
 */
async function copyForItem(uri: string, extension: string): Promise<string> {
  const copy = newItemFile(extension);
  await files.copy(uri, copy);
  return copy;
}

/** Ends when there is a bubble. The rest may take minutes, and goes on without this screen. */
const untilShown = (item: ViewOnceItem): Promise<void> =>
  new Promise((resolve, reject) => void sendViewOnce(item, resolve).catch(reject));

/**
 * Errors are told apart by their message, which is a code for the two known cases. Anything else
 * gets the general title with its reason.
 */
function tellRefusal(error: unknown, translate: (key: string) => string): void {
  const reason = messageOf(error);
  if (reason === "zero_trust_blocked") themedAlert(translate("chat.zeroTrustBlock"));
  else if (reason === "file_too_large") {
    // The size is written out by hand, so it has to be changed together with the limit that raises
    // this error.
    themedAlert(translate("groupPosts.fileTooBigTitle"), "≤ 2.3 MB");
  } else themedAlert(translate("common.error"), reasonOf(error));
}

/**
 * `hidden` takes the editor out of the layout but keeps it mounted. `processing` is drawn last and
 * covers the whole page, so nothing beneath it can be pressed meanwhile.
 */
const styles = StyleSheet.create({
  all: { flex: 1 },
  hidden: { display: "none" },
  processing: {
    position: "absolute",
    inset: 0,
    alignItems: "center",
    justifyContent: "center",
    gap: 16,
  },
});
