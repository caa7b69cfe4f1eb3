import { useEffect } from "react";
import { Image, type ImageResizeMode, type ImageStyle, type StyleProp } from "react-native";
import { PICTURE_MAX_PIXELS, SHARP_MAX_PIXELS } from "@/platform/pictures/pictureSize";
import { useView } from "./useViewUri";

interface PictureProps {
  /** A file, inline data, or what the phone's picker gave. */
  uri: string;
  maxPixels?: number;
  /**
   * For what fills the screen, is zoomed or edited: Android halves any other picture until no side is
   * above 2048 pixels.
   */
  isSharp?: boolean;
  resizeMode?: ImageResizeMode;
  onLoad?: () => void;
  /** In pixels, of which a phone may tell fewer: their ratio is what counts. */
  onSize?: (width: number, height: number) => void;
  /** In ms. A phone lets pictures appear slowly. */
  fadeDuration?: number;
  style?: StyleProp<ImageStyle>;
}

/**
 * Draws a picture that may come from anyone. In place of the platform's own view, which unfolds
 * whatever it is given, and ends the app with some of it.
 */
export function Picture(props: PictureProps) {
  const { uri, maxPixels = PICTURE_MAX_PIXELS, isSharp = false, onSize, ...look } = props;
  const { address, pixels = 0 } = useView(uri, maxPixels) ?? {};
  useEffect(() => {
    if (address && onSize) Image.getSize(address, onSize, () => {});
  }, [address, onSize]);
  const resizeMethod = isSharp && pixels <= SHARP_MAX_PIXELS ? "none" : "auto";
  return address ? <Image source={{ uri: address }} resizeMethod={resizeMethod} {...look} /> : null;
}
