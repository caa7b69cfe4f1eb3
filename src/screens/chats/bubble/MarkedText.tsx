import { type ReactNode, useContext, useMemo } from "react";
import { Linking, type StyleProp, StyleSheet, Text, type TextStyle } from "react-native";
import { HoldContext } from "@/components/MessageButton";
import { universalToScheme } from "@/net/inviteLinks";
import { FONTS, type ThemePalette } from "@/theme";
import { type FormatSegment, parseMarkup } from "./markup";

export interface MarkedTextProps {
  body: string;
  t: ThemePalette;
  style?: StyleProp<TextStyle>;
  selectable?: boolean;
  /** Without markup and links. */
  isPlain?: boolean;
  /** On an own bubble, where links have the colour of the text. */
  onAccent?: boolean;
  /** What follows the text. */
  children?: ReactNode;
}

/** Draws all of the text: `FormattedText` is for what can be of any length. */
export function MarkedText({
  body,
  t,
  style,
  selectable,
  isPlain = false,
  onAccent = false,
  children,
}: MarkedTextProps) {
  const segments = useMemo(
    (): FormatSegment[] => (isPlain ? [{ kind: "plain", text: body }] : parseMarkup(body)),
    [body, isPlain],
  );
  const ink = onAccent ? undefined : { color: t.accent };
  const hold = useLinkHold();
  return (
    <Text selectable={selectable} style={style}>
      {segments.map((segment, place) => {
        const key = `${place} ${segment.kind}`;
        if (segment.kind === "plain") return segment.text;
        if (segment.kind === "url") {
          return (
            <Text
              key={key}
              role="link"
              aria-label={segment.href}
              onPress={() => openLink(segment.href)}
              onLongPress={hold}
              style={[styles.url, ink]}
            >
              {segment.text}
            </Text>
          );
        }
        const look = [
          styles[segment.kind],
          segment.kind === "code" && { backgroundColor: t.surface2, color: t.text },
          segment.kind === "mention" && ink,
        ];
        return (
          <Text key={key} style={look}>
            {segment.kind === "code" ? `\u200b${segment.text}\u200b` : segment.text}
          </Text>
        );
      })}
      {children}
    </Text>
  );
}

/** For a link, which takes the touch: without a long press it would open in the end. */
export const useLinkHold = (): (() => void) => useContext(HoldContext) ?? ignore;

const ignore = (): void => {};

const openLink = (href: string): void =>
  void Linking.openURL(universalToScheme(href) ?? href).catch(() => {});

const styles = StyleSheet.create({
  bold: { fontFamily: FONTS.bold },
  italic: { fontStyle: "italic" },
  strike: { textDecorationLine: "line-through" },
  code: { fontFamily: FONTS.mono, borderRadius: 3, letterSpacing: 0.2 },
  mention: { fontFamily: FONTS.semiBold },
  url: { textDecorationLine: "underline" },
});
