import type { ReactNode } from "react";
import { StyleSheet, Text, type TextStyle, View } from "react-native";
import { FONTS } from "@/theme";
import { PICTURE_UNITS, type Place } from "./place";

/** A text on a picture, in units of the picture. */
export interface TextOverlay {
  id: string;
  text: string;
  x: number;
  y: number;
  color: string;
  size: number;
  /** It is broken into lines that are no longer. */
  maxWidth: number;
}

export const textLook = ({ color, size }: TextOverlay): TextStyle => ({
  color,
  fontFamily: FONTS.bold,
  fontSize: size,
  lineHeight: Math.round(size * 1.25),
  textShadowColor: "rgba(0,0,0,0.8)",
  textShadowOffset: { width: 0, height: 1 },
  textShadowRadius: 4,
});

interface TextLayerProps {
  place: Place;
  isTouchable?: boolean;
  children: ReactNode;
}

/**
 * Holds the texts. It grows with the picture as a whole, so that their lines never break in another
 * place.
 */
export function TextLayer({ place, isTouchable = true, children }: TextLayerProps) {
  const { frame, scale } = place;
  return (
    <View
      style={[
        styles.layer,
        isTouchable ? styles.passing : styles.untouchable,
        { left: frame.x, top: frame.y, height: frame.h / scale, transform: [{ scale }] },
      ]}
    >
      {children}
    </View>
  );
}

/** Where a text stands; beyond the picture's edge too, where it isn't broken either. */
export function TextSpot({ overlay, children }: { overlay: TextOverlay; children: ReactNode }) {
  const { x, y, maxWidth } = overlay;
  return <View style={[styles.spot, { left: x, top: y, width: maxWidth }]}>{children}</View>;
}

export const TextLabel = ({ overlay }: { overlay: TextOverlay }) => (
  <Text style={textLook(overlay)}>{overlay.text || " "}</Text>
);

const styles = StyleSheet.create({
  layer: {
    position: "absolute",
    width: PICTURE_UNITS,
    transformOrigin: "top left",
  },
  /** To what lies below, where there is no text. */
  passing: { pointerEvents: "box-none" },
  untouchable: { pointerEvents: "none" },
  spot: { position: "absolute", alignItems: "flex-start", pointerEvents: "box-none" },
});
