/*
 * Gets pictures or a video from the gallery or the camera and hands them to the chat as pending
 * media. Each pick runs inside one guard, which lets a single pick run at a time and reports
 * failures. Pictures are replaced by stripped copies first, and a video goes through trimming
 * after the sheet has closed. Files that nobody takes over are discarded on the way, which is why
 * the order of checks and deletions matters.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { alertAfterWait } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { reasonOf } from "@/i18n/reasonOf";
import { discardFiles } from "@/platform/files/discardFiles";
import { PickerDeniedError, pickers } from "@/platform/pickers";
import { withPickingGuard } from "@/platform/pickers/picking";
import type { PickedFile } from "@/platform/pickers/types";
import { useMessages } from "@/store/messages";
import { rememberShownData } from "@/store/shownData";
import { inLanes } from "@/utils/inLanes";
import { takePhotoFor } from "./awaitedPhoto";
import { refusedByZeroTrust } from "./sendAndTell";
import { stripExif } from "./stripExif";
import { trimVideo } from "./trim/trimVideo";

const MOST_PICTURES = 10;
/** A large photo takes 48 MB while it is worked on. */
const PICTURES_AT_ONCE = 2;

interface AttachPickersProps {
  chatId: string;
  onBack: () => void;
  /**
   * Gets two or more pictures. A single one goes to the message store instead.
   */
  onMultipleImages: (images: PickedFile[]) => void;
}

/** In place of the pictures as they were picked, which are deleted. All of them, or none. */
async function stripAll(picked: readonly PickedFile[]): Promise<PickedFile[]> {
  // Keyed by the picked file, so the result keeps the order of picking, whichever copy is ready
  // first.
  const stripped = new Map<PickedFile, string>();
  try {
    await inLanes(picked, PICTURES_AT_ONCE, async (one) => {
      stripped.set(one, await stripExif(one.uri));
    });
    return picked.map((one) => ({ ...one, uri: stripped.get(one) ?? "" }));
  } catch (error) {
    // One failure spoils the whole pick, so the copies that were already made go too.
    discardFiles([...stripped.values()]);
    throw error;
  } finally {
    // Runs after success and failure alike. The picked uris are of no use to the caller
    // afterwards.
    discardFiles(picked.map(({ uri }) => uri));
  }
}

/** What the sheet picks itself, and leaves to the chat below it. */
export function useAttachPickers({ chatId, onBack, onMultipleImages }: AttachPickersProps) {
  const { t: translate } = useTranslation();
  const { setPendingMedia, setPendingVideo } = useMessages.getState();
  const mounted = useMounted();
  // A ref changes at once. Two quick taps could both still read the old `isBusy`, which is only
  // there for display.
  const isPicking = useRef(false);
  const [isBusy, setBusy] = useState(false);

  /** One at a time. Tells the user of a failure. */
  const guard = (kind: "Gallery" | "Camera", work: () => Promise<void>) => async () => {
    if (isPicking.current || refusedByZeroTrust(chatId)) return;
    isPicking.current = true;
    setBusy(true); // what is chosen is copied before anybody hears of it
    const tell = alertAfterWait();
    try {
      await work();
    } catch (error) {
      if (error instanceof PickerDeniedError) {
        const missing = translate(`attachSheet.${kind.toLowerCase()}Permission`);
        tell(translate("attachSheet.permissionRequired"), missing);
      } else {
        const text = `${translate(`attachSheet.error${kind}`)}: ${reasonOf(error)}`;
        tell(translate("common.error"), text);
      }
    }
    isPicking.current = false;
    // The work may have closed the sheet through `onBack`.
    if (mounted.current) setBusy(false);
  };

  const takeOver = async (picked: readonly PickedFile[]) => {
    if (picked.length === 0) return;
    // Taken before the slow work and asked after it. If the shown data has changed by then, or the
    // sheet is gone, the copies are deleted and not attached.
    const isStillShown = rememberShownData();
    const images = await stripAll(picked);
    const [first] = images;
    if (!mounted.current || !isStillShown()) return discardFiles(images.map(({ uri }) => uri));
    // Leaves without `onBack`: what happens to the sheet is up to the receiver of the pictures.
    if (images.length > 1) return onMultipleImages(images);
    if (first) setPendingMedia(chatId, first.uri);
    onBack();
  };

  const pick = {
    photo: guard("Gallery", async () =>
      takeOver(await withPickingGuard(() => pickers.pickPictures(MOST_PICTURES))),
    ),
    camera: guard("Camera", async () => {
      // No photo becomes an empty list, on which `takeOver` does nothing and the sheet stays open.
      const taken = await withPickingGuard(() => takePhotoFor(chatId));
      await takeOver(taken ? [taken] : []);
    }),
    video: guard("Gallery", async () => {
      // Taken before the picker opens, so that it covers the time in the picker and on the trim
      // page.
      const isStillShown = rememberShownData();
      const picked = await withPickingGuard(pickers.pickVideo);
      if (!picked) return;
      if (!isStillShown()) return discardFiles([picked.uri]);
      if (mounted.current) onBack(); // else it would close what was opened meanwhile
      const trimmed = await trimVideo(picked.uri);
      // The trimmed video is a file of its own, and `trimVideo` doesn't throw, so the original is
      // deleted whatever the user decided.
      discardFiles([picked.uri]);
      if (!trimmed) return;
      // `mounted` can't be asked here, since the sheet was closed before trimming. Only the shown
      // data counts.
      if (isStillShown()) setPendingVideo(chatId, trimmed);
      else discardFiles([trimmed]);
    }),
  };
  return { isBusy, pick };
}
