import { useMemo } from "react";
import { Linking, type StyleProp, StyleSheet, Text, type TextStyle } from "react-native";
import { FONTS, type ThemePalette } from "@/theme";
import { universalToScheme } from "@/utils/inviteLinks";
import { type FormatSegment, parseMarkup } from "./markup";

/** What is laid out of one message, and what of it is searched for markup: more would hold up the chat. */
export const MAX_SHOWN_LENGTH = 100_000;
const MAX_MARKED_LENGTH = 10_000;

interface FormattedTextProps {
  body: string;
  t: ThemePalette;
  style?: StyleProp<TextStyle>;
  selectable?: boolean;
  /** On an own bubble, where links have the colour of the text. */
  onAccent?: boolean;
}

export function FormattedText({
  body,
  t,
  style,
  selectable,
  onAccent = false,
}: FormattedTextProps) {
  const segments = useMemo(
    (): FormatSegment[] => [
      ...parseMarkup(body.slice(0, MAX_MARKED_LENGTH)),
      { kind: "plain", text: body.slice(MAX_MARKED_LENGTH, MAX_SHOWN_LENGTH) },
    ],
    [body],
  );
  const ink = onAccent ? undefined : { color: t.accent };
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
    </Text>
  );
}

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
