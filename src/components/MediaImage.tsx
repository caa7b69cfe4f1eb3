import { useEffect, useState } from "react";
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
import { resolveMediaDetailed } from "@/crypto/media";
import { FONTS } from "@/theme";
import { keepOpen } from "./keepOpen";
import { Picture } from "./Picture";

interface MediaImageProps {
  /** A blob reference, or a file of this phone. Nothing else is ever loaded. */
  uri: string;
  ext?: string;
  style?: StyleProp<ViewStyle>;
  /** Of the indicator and the notice. */
  accent?: string;
  resizeMode?: ImageResizeMode;
  /** Of the picture itself, in pixels. */
  onSize?: (width: number, height: number) => void;
}

interface Resolved {
  uri: string;
  path: string | null;
  isExpired: boolean;
}

const isLocal = (uri: string): boolean => /^(file|content):\/\/|^data:/.test(uri);

function useMediaPath(uri: string, ext: string): Omit<Resolved, "uri"> {
  const [resolved, setResolved] = useState<Resolved | null>(null);
  useEffect(() => {
    if (!uri.startsWith("blob:")) return;
    let isWanted = true;
    const stop = keepOpen(async () => {
      const { path, state } = await resolveMediaDetailed(uri, ext);
      if (isWanted) setResolved({ uri, path, isExpired: state === "expired" });
    });
    return () => {
      isWanted = false;
      stop();
    };
  }, [uri, ext]);
  if (isLocal(uri)) return { path: uri, isExpired: false };
  return resolved?.uri === uri ? resolved : { path: null, isExpired: false };
}

/** A picture of a message. */
export function MediaImage(props: MediaImageProps) {
  const { uri, ext = "jpg", style, accent, resizeMode = "cover", onSize } = props;
  const { t: translate } = useTranslation();
  const { path, isExpired } = useMediaPath(uri, ext);
  if (path) {
    return (
      <View style={style}>
        <Picture
          uri={path}
          resizeMode={resizeMode}
          onSize={onSize}
          style={StyleSheet.absoluteFill}
        />
      </View>
    );
  }
  return (
    <View
      aria-label={isExpired ? translate("player.expiredNotice") : undefined}
      style={[style, styles.placeholder]}
    >
      {isExpired ? (
        <Text style={[styles.notice, { color: accent }]}>{translate("player.expiredNotice")}</Text>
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
