import { useEffect } from "react";
import { Image, type ImageResizeMode, type ImageStyle, type StyleProp } from "react-native";
import { PICTURE_MAX_PIXELS } from "@/utils/pictureSize";
import { useViewUri } from "./useViewUri";

interface PictureProps {
  /** A file, inline data, or what the phone's picker gave. */
  uri: string;
  maxPixels?: number;
  resizeMode?: ImageResizeMode;
  onLoad?: () => void;
  /** Of the picture itself, in pixels. */
  onSize?: (width: number, height: number) => void;
  /** In ms. A phone lets pictures appear slowly. */
  fadeDuration?: number;
  style?: StyleProp<ImageStyle>;
}

/**
 * Draws a picture that may come from anyone. In place of the platform's own view, which unfolds
 * whatever it is given, and ends the app with some of it.
 */
export function Picture({ uri, maxPixels = PICTURE_MAX_PIXELS, onSize, ...look }: PictureProps) {
  const viewUri = useViewUri(uri, maxPixels);
  useEffect(() => {
    if (viewUri && onSize) Image.getSize(viewUri, onSize, () => {});
  }, [viewUri, onSize]);
  return viewUri ? <Image source={{ uri: viewUri }} {...look} /> : null;
}
