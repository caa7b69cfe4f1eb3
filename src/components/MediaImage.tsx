import { useContext } from "react";
import { useTranslation } from "react-i18next";
import {
  ActivityIndicator,
  type ImageResizeMode,
  Pressable,
  type StyleProp,
  StyleSheet,
  Text,
  View,
  type ViewStyle,
} from "react-native";
import { FONTS } from "@/theme";
import { Icon } from "./Icon";
import { HoldContext } from "./MessageButton";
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
  /** What lies around it is no button, though it can be held. */
  isAlone?: boolean;
}

const isLocal = (uri: string): boolean => /^(file|content):\/\/|^data:/.test(uri);

/** A picture of a message. */
export function MediaImage(props: MediaImageProps) {
  const { uri, ext = "jpg", style, accent, resizeMode = "cover" } = props;
  const { isSharp, onSize, isAlone = false } = props;
  const hold = useContext(HoldContext);
  const { t: translate } = useTranslation();
  const media = useMedia(isLocal(uri) ? null : uri, ext);
  const path = isLocal(uri) ? uri : media.path;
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
  if (media.state === "failed") {
    return (
      <Pressable
        role={hold && !isAlone ? undefined : "button"} // or it would be one within another
        onPress={media.retry}
        onLongPress={hold}
        style={[style, styles.placeholder]}
      >
        <Icon name="Rotate" color={accent} />
        <Text style={notice}>{translate("player.imageFailed")}</Text>
      </Pressable>
    );
  }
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
