import { useEffect, useState } from "react";
import {
  Image,
  type ImageResizeMode,
  type ImageStyle,
  type StyleProp,
  View,
  type ViewStyle,
} from "react-native";
import { torCachedImage } from "@/net/torImages";
import { useViewUri } from "./useViewUri";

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
    let isWanted = true;
    void torCachedImage(uri).then((path) => {
      if (isWanted && path) setFetched({ uri, path });
    });
    return () => {
      isWanted = false;
    };
  }, [uri]);
  const source = useViewUri(fetched?.uri === uri ? fetched.path : undefined);
  if (!source) return <View style={style} />;
  return (
    <Image
      aria-label={label}
      source={{ uri: source }}
      resizeMode={resizeMode}
      style={style as StyleProp<ImageStyle>}
    />
  );
}
