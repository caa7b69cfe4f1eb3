/*
 * Takes a picture from the gallery or camera through cropping and shrinking, then hands it to
 * `onPhoto`. `choose` sets `picked`, which opens the crop step; confirming runs `take`, cancelling
 * runs `forget`. Each step leaves a file, and the hook removes the picked and the cropped one
 * itself, so that just the last is left for the caller. The caller has to render `cropper`, or
 * nothing happens after picking.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { AvatarCropModal } from "@/components/AvatarCropModal";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { files } from "@/platform/files";
import { type PhotoSource, pickPhoto } from "@/platform/pickers/pickPhoto";
import { type PickedFile, PickerDeniedError } from "@/platform/pickers/types";
import { pictures } from "@/platform/pictures";
import { useTheme } from "@/theme";

const PHOTO = { width: 256, quality: 0.7 };

/**
 * As a full `Record`, it makes the type checker ask for a text for each source.
 */
const DENIED: Record<PhotoSource, string> = {
  gallery: "groups.permissionDeniedGallery",
  camera: "groups.permissionDeniedCamera",
};

interface GroupPhotoOptions {
  title: string;
  /** A file of the caller's own. */
  onPhoto: (uri: string) => void | Promise<void>;
}

/** From the gallery or the camera to a small square picture. Gives the crop step to draw. */
export function useGroupPhoto({ title, onPhoto }: GroupPhotoOptions) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [picked, setPicked] = useState<PickedFile | null>(null);

  const choose = async (source: PhotoSource) => {
    try {
      const file = await pickPhoto(source);
      // Without a file, as when the user backs out, nothing opens.
      if (file) setPicked(file);
    } catch (error) {
      if (error instanceof PickerDeniedError) {
        themedAlert(translate("groups.permissionDeniedTitle"), translate(DENIED[source]));
      } else themedAlert(translate("common.error"), reasonOf(error));
    }
  };
  // Cleaning up isn't worth an error message, so a failure is swallowed.
  const remove = (uri: string) => void files.remove(uri).catch(() => {});
  // Clearing `picked` also closes the crop step, whose visibility depends on it.
  const forget = () => {
    if (picked) remove(picked.uri);
    setPicked(null);
  };
  const take = async (cropped: string) => {
    forget(); // what the caller does with it can take long
    try {
      const steps = [{ resizeToWidth: PHOTO.width }];
      const edited = pictures.edit(cropped, steps, { quality: PHOTO.quality });
      // `finally` removes the cropped file whether the edit worked or failed, and passes a failure
      // on to the catch.
      const { uri } = await edited.finally(() => remove(cropped)); // else it would stay for good
      // Awaited so that a failure of the caller's own work, such as an upload, is shown as well.
      await onPhoto(uri);
    } catch (error) {
      themedAlert(translate("common.error"), reasonOf(error));
    }
  };

  const cropper = (
    <AvatarCropModal
      t={t}
      visible={picked !== null}
      imageUri={picked?.uri}
      imageWidth={picked?.width ?? 0}
      imageHeight={picked?.height ?? 0}
      title={title}
      confirmLabel={translate("common.confirm")}
      cancelLabel={translate("common.cancel")}
      onConfirm={(uri) => void take(uri)}
      onCancel={forget}
    />
  );
  return { choose, cropper };
}
