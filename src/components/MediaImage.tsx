/*
 * Shows a picture from a local address at once and gets any other through `useMedia`. Until there
 * is a path, the state of the media chooses between a button to retry, a notice that it has
 * expired and a spinner. All of them take the caller's `style`, which has to give the size: the
 * picture only fills its box.
 */
import { useTranslation } from "react-i18next";
import {
  ActivityIndicator,
  type ImageResizeMode,
  type StyleProp,
  StyleSheet,
  Text,
  View,
  type ViewStyle,
} from "react-native";
import { FONTS } from "@/theme";
import { Icon } from "./Icon";
import { MessageButton } from "./MessageButton";
import { Picture } from "./Picture";
import { useMedia } from "./useMedia";

interface MediaImageProps {
  /** A blob reference, or a file of this phone. Nothing else is ever loaded. */
  uri: string;
  ext?: string;
  style?: StyleProp<ViewStyle>;
  /** Of the indicator and the notices. */
  accent: string;
  resizeMode?: ImageResizeMode;
  /** As in `Picture`; so is the next. */
  isSharp?: boolean;
  onSize?: (width: number, height: number) => void;
  /** It can't be one itself then. */
  isInButton?: boolean;
}

/**
 * Goes by the beginning alone. A web address doesn't match, so it is handed to `useMedia` and
 * never to `Picture` directly.
 */
const isLocal = (uri: string): boolean => /^(file|content):\/\/|^data:/.test(uri);

/** A picture of a message. */
export function MediaImage(props: MediaImageProps) {
  const { uri, ext = "jpg", style, accent, resizeMode = "cover" } = props;
  const { isSharp, onSize, isInButton = false } = props;
  const { t: translate } = useTranslation();
  // Hooks must run on each render, so a local picture calls it too, with null.
  const media = useMedia(isLocal(uri) ? null : uri, ext);
  const path = isLocal(uri) ? uri : media.path;
  // The path counts before the state: once there is one, no notice takes its place.
  if (path) {
    return (
      <View style={style}>
        <Picture
          uri={path}
          resizeMode={resizeMode}
          isSharp={isSharp}
          onSize={onSize}
          style={StyleSheet.absoluteFill}
        />
      </View>
    );
  }
  const notice = [styles.notice, { color: accent }];
  // An explicit undefined overrides the role that `MessageButton` sets by default. The tap still
  // retries inside another button.
  if (media.state === "failed") {
    return (
      <MessageButton
        role={isInButton ? undefined : "button"}
        onPress={media.retry}
        style={[style, styles.placeholder]}
      >
        <Icon name="Rotate" color={accent} />
        <Text style={notice}>{translate("player.imageFailed")}</Text>
      </MessageButton>
    );
  }
  // Whatever is neither failed nor expired counts as on its way.
  return (
    <View style={[style, styles.placeholder]}>
      {media.state === "expired" ? (
        <Text style={notice}>{translate("player.expiredNotice")}</Text>
      ) : (
        <ActivityIndicator color={accent} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  placeholder: { alignItems: "center", justifyContent: "center" },
  notice: { fontFamily: FONTS.regular, fontSize: 13, textAlign: "center", padding: 8 },
});
