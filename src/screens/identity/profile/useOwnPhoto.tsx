import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { AvatarCropModal } from "@/components/AvatarCropModal";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { files } from "@/platform/files";
import { pickedFolder, placeForPicked } from "@/platform/pickers/picked";
import { type PhotoSource, pickPhoto } from "@/platform/pickers/pickPhoto";
import { type PickedFile, PickerDeniedError } from "@/platform/pickers/types";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";

const TEXTS = {
  gallery: { denied: "profile.galleryPermission", failed: "profile.imageLoadError" },
  camera: { denied: "profile.cameraPermission", failed: "profile.photoError" },
} as const satisfies Record<PhotoSource, object>;

/** Of one that was taken back, or copied to its place. */
export function forgetUnusedPhoto(uri: string | null): void {
  if (uri?.startsWith(pickedFolder()) && uri !== useIdentity.getState().avatarImage) forget(uri);
}

const forget = (uri: string): void => void files.remove(uri).catch(() => {});

/**
 * From the gallery or the camera to a small square picture, while its sheet is open. Gives the crop step to
 * draw, and as long as there is one, what ends it.
 */
export function useOwnPhoto(isOpen: boolean, onPhoto: (uri: string) => void) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isWanted = useRef(isOpen); // a photo may be copied for long
  useEffect(() => {
    isWanted.current = isOpen;
    return () => {
      isWanted.current = false;
    };
  }, [isOpen]);
  const [picked, setPicked] = useState<PickedFile | null>(null);

  const choose = async (source: PhotoSource) => {
    const { denied, failed } = TEXTS[source];
    try {
      const file = await pickPhoto(source);
      if (file && isWanted.current) setPicked(file);
      else if (file) forget(file.uri);
    } catch (error) {
      if (error instanceof PickerDeniedError) {
        themedAlert(translate("common.permissionDenied"), translate(denied));
      } else
        themedAlert(translate("common.error"), translate(failed, { message: reasonOf(error) }));
    }
  };
  const close = () => {
    if (picked) forget(picked.uri);
    setPicked(null);
  };
  /** All croppers write to the same place: the next one must not change this photo. */
  const take = async (cropped: string) => {
    const own = placeForPicked("photo.jpg");
    try {
      await files.move(cropped, own);
      onPhoto(own);
    } catch (error) {
      themedAlert(translate("common.error"), reasonOf(error));
    }
    close();
  };

  const cropper = (
    <AvatarCropModal
      inline
      t={t}
      visible={picked !== null}
      imageUri={picked?.uri}
      imageWidth={picked?.width ?? 0}
      imageHeight={picked?.height ?? 0}
      title={translate("profile.adjustPhoto")}
      confirmLabel={translate("common.confirm")}
      cancelLabel={translate("common.cancel")}
      onConfirm={(uri) => void take(uri)}
      onCancel={close}
    />
  );
  return { choose, cropper, cancelCrop: picked ? close : undefined };
}
