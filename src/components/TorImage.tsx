/*
 * Shows an empty box of the caller's style until the picture has been fetched, then fills the box
 * with the local copy. If the fetch gives no path, the box stays empty.
 */
import { useEffect, useState } from "react";
import {
  type ImageResizeMode,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from "react-native";
import { torCachedImage } from "@/net/torImages";
import { Picture } from "./Picture";

interface TorImageProps {
  uri: string;
  style?: StyleProp<ViewStyle>;
  resizeMode?: ImageResizeMode;
  "aria-label"?: string;
}

/** A remote picture, once it has been fetched over Tor. */
export function TorImage({ uri, style, resizeMode, "aria-label": label }: TorImageProps) {
  const [fetched, setFetched] = useState<{ uri: string; path: string } | null>(null);
  useEffect(() => {
    // A slow answer for an earlier `uri`, or after unmounting, must not replace the present one.
    let isWanted = true;
    void torCachedImage(uri).then((path) => {
      if (isWanted && path) setFetched({ uri, path });
    });
    return () => {
      isWanted = false;
    };
  }, [uri]);
  // Right after `uri` changes, the state still holds the old picture; comparing hides it at once.
  const path = fetched?.uri === uri ? fetched.path : null;
  return (
    <View role="img" aria-label={label} style={style}>
      {path ? <Picture uri={path} resizeMode={resizeMode} style={StyleSheet.absoluteFill} /> : null}
    </View>
  );
}
