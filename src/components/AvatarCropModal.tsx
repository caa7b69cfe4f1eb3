import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Dimensions, Pressable, StyleSheet, Text, View } from "react-native";
import { GestureHandlerRootView } from "react-native-gesture-handler";
import { useSharedValue } from "react-native-reanimated";
import { files } from "@/platform/files";
import { pictures } from "@/platform/pictures";
import { PICTURE_MAX_PIXELS } from "@/platform/pictures/pictureSize";
import { FONTS, type ThemePalette } from "@/theme";
import {
  type CropLayout,
  type CropTransform,
  cropLayout,
  cropSquare,
  UNTOUCHED,
} from "./avatarCrop";
import { useBackStep } from "./backSteps";
import { CropWindow } from "./CropWindow";
import { useClosing } from "./closings";
import { Modal } from "./Modal";
import { themedAlert } from "./themedAlert";
import { useMounted } from "./useMounted";
import { useOpening } from "./useOpening";
import { useWindowAnimation } from "./useWindowAnimation";

const VIEW = Math.min(Dimensions.get("window").width - 48, 320);
const AVATAR_SIDE = 256;
const AVATAR_QUALITY = 0.7;

interface AvatarCropModalProps {
  t: ThemePalette;
  visible: boolean;
  imageUri?: string | null;
  /** In pixels, as the picker told them. */
  imageWidth: number;
  imageHeight: number;
  /** The cropped picture lies in one file for all callers: copy it before the next crop. */
  onConfirm: (uri: string) => void;
  onCancel: () => void;
  title?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /**
   * For a caller that is itself a modal: a layer over its view in place of another modal. That one hears
   * the back key, and has to call `onCancel`.
   */
  inline?: boolean;
}

/** Lets the user choose the part of a picture that becomes a round photo. */
export function AvatarCropModal(given: AvatarCropModalProps) {
  const { visible: isWanted, inline = false, ...props } = given;
  const visible = useOpening(isWanted); // a picked photo may be copied for long
  useClosing(visible); // also as a layer
  useBackStep(visible ? props.onCancel : undefined); // a browser tells no window of its back button
  const animationType = useWindowAnimation("fade", visible);
  // A new picture starts untouched.
  const cropper = visible ? <Cropper key={props.imageUri} {...props} /> : null;
  if (inline) return cropper && <View style={styles.layer}>{cropper}</View>;
  return (
    <Modal
      transparent
      statusBarTranslucent
      visible={visible}
      animationType={animationType}
      onRequestClose={props.onCancel}
    >
      {cropper}
    </Modal>
  );
}

async function cropAvatar(uri: string, layout: CropLayout, transform: CropTransform) {
  const steps = [{ crop: cropSquare(layout, transform) }, { resizeToWidth: AVATAR_SIDE }];
  const to = `${files.documentDirectory}avatars/self.jpg`;
  const { uri: cropped } = await pictures.edit(uri, steps, { quality: AVATAR_QUALITY, to });
  return cropped;
}

function Cropper({
  t,
  imageUri,
  imageWidth,
  imageHeight,
  onConfirm,
  onCancel,
  ...texts
}: Omit<AvatarCropModalProps, "visible" | "inline">) {
  const { t: translate } = useTranslation();
  const title = texts.title ?? translate("profile.adjustPhoto");
  const confirmLabel = texts.confirmLabel ?? translate("common.confirm");
  const cancelLabel = texts.cancelLabel ?? translate("common.cancel");
  const layout = useMemo(
    () => cropLayout(VIEW, imageWidth, imageHeight),
    [imageWidth, imageHeight],
  );
  const transform = useSharedValue(UNTOUCHED);
  const [busy, setBusy] = useState(false);
  const mounted = useMounted();
  const isHuge = imageWidth * imageHeight > PICTURE_MAX_PIXELS; // it can't be cropped either

  const confirm = async () => {
    if (!imageUri || busy) return;
    setBusy(true);
    const cropped = await cropAvatar(imageUri, layout, transform.value).catch(() => null);
    if (!mounted.current) return; // the back key has cancelled it
    setBusy(false);
    // Never the picture as it was: it may tell where it was taken.
    if (cropped) onConfirm(cropped);
    else themedAlert(translate("common.error", "Error"));
  };

  return (
    <GestureHandlerRootView style={styles.backdrop}>
      <Text role="heading" style={styles.title}>
        {title}
      </Text>
      <Text style={styles.hint}>{translate("avatarCrop.hint")}</Text>
      <CropWindow
        t={t}
        imageUri={isHuge ? undefined : (imageUri ?? undefined)}
        layout={layout}
        transform={transform}
      />
      <View style={styles.buttons}>
        <Pressable
          role="button"
          aria-label={cancelLabel}
          disabled={busy}
          onPress={onCancel}
          style={[
            styles.button,
            {
              borderRadius: t.radius,
              borderColor: t.borderStrong,
              backgroundColor: t.surface, // the backdrop is dark in the light palette too
            },
          ]}
        >
          <Text style={[styles.label, { color: t.text }]}>{cancelLabel}</Text>
        </Pressable>
        <Pressable
          role="button"
          aria-label={confirmLabel}
          disabled={busy}
          onPress={confirm}
          style={[
            styles.button,
            { borderRadius: t.radius, borderColor: t.accent, backgroundColor: t.accent },
            busy && styles.busy,
          ]}
        >
          {busy ? (
            <ActivityIndicator color={t.accentInk} />
          ) : (
            <Text style={[styles.label, { color: t.accentInk }]}>{confirmLabel}</Text>
          )}
        </Pressable>
      </View>
    </GestureHandlerRootView>
  );
}

const styles = StyleSheet.create({
  layer: { position: "absolute", inset: 0, zIndex: 1, elevation: 1 },
  backdrop: {
    flex: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 16,
    padding: 24,
    backgroundColor: "rgba(0,0,0,0.94)",
  },
  title: { color: "#ffffff", fontFamily: FONTS.semiBold, fontSize: 19, textAlign: "center" },
  hint: { color: "rgba(255,255,255,0.7)", fontFamily: FONTS.regular, fontSize: 13 },
  buttons: { flexDirection: "row", gap: 12, width: VIEW, marginTop: 8 },
  button: {
    flex: 1,
    minHeight: 48,
    paddingHorizontal: 12,
    paddingVertical: 10,
    borderWidth: 1,
    alignItems: "center",
    justifyContent: "center",
  },
  busy: { opacity: 0.6 },
  label: { fontFamily: FONTS.semiBold, fontSize: 16, textAlign: "center" },
});
