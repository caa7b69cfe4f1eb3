import { Children, type ReactNode } from "react";
import { type StyleProp, StyleSheet, Text, type TextProps, type TextStyle } from "react-native";
import { FONTS, type ThemePalette } from "@/theme";
import { Told } from "./Told";

/**
 * "title" heads a page of words, "heading" a card or dialog; "strong" is for names; "secondary"
 * explains; "caption" is for times and other small print; "label" stands in capitals over what it
 * names; "mono" is for IDs, keys and addresses.
 */
export type TextKind =
  "title" | "heading" | "body" | "strong" | "secondary" | "caption" | "label" | "mono";

interface AppTextProps extends Omit<TextProps, "style"> {
  t: ThemePalette;
  kind?: TextKind;
  color?: string;
  style?: StyleProp<TextStyle>;
  children: ReactNode;
}

const DIMMED: readonly TextKind[] = ["secondary", "caption", "label"];
const HEADINGS: readonly TextKind[] = ["title", "heading"];

/** Not by the style: the system would use the capitals of its own language, as in "PRİVACY". */
const capitals = (children: ReactNode) =>
  Children.map(children, (part) => (typeof part === "string" ? part.toUpperCase() : part));

/** More than fits into a line of any screen. */
const MAX_LINE_LENGTH = 400;

/** Of a text from outside, which can be megabytes long, only what can be seen is laid out. */
const visible = (children: ReactNode, lines: number): ReactNode =>
  typeof children === "string" ? children.slice(0, lines * MAX_LINE_LENGTH) : children;

/** Every text of the app in its size, letters and colour. */
export function AppText({ t, kind = "body", color, style, children, ...rest }: AppTextProps) {
  const { numberOfLines } = rest;
  const shown = numberOfLines ? visible(children, numberOfLines) : children;
  const ink = color ?? (DIMMED.includes(kind) ? t.textDim : t.text);
  const text = (
    <Text
      role={HEADINGS.includes(kind) ? "heading" : undefined}
      {...rest}
      style={[styles[kind], numberOfLines === 1 && styles.line, { color: ink }, style]}
    >
      {kind === "label" ? capitals(shown) : shown}
    </Text>
  );
  const isTold = rest.role === "alert" || rest["aria-live"] !== undefined;
  return isTold && typeof shown === "string" ? <Told words={shown}>{text}</Told> : text;
}

const styles = StyleSheet.create({
  /** A name in Arabic stands where the others do. */
  line: { textAlign: "left" },
  title: { fontFamily: FONTS.semiBold, fontSize: 24, lineHeight: 30 },
  heading: { fontFamily: FONTS.semiBold, fontSize: 18, lineHeight: 24 },
  body: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 22 },
  strong: { fontFamily: FONTS.semiBold, fontSize: 16, lineHeight: 22 },
  secondary: { fontFamily: FONTS.regular, fontSize: 14, lineHeight: 20 },
  caption: { fontFamily: FONTS.regular, fontSize: 12, lineHeight: 16 },
  label: { fontFamily: FONTS.mono, fontSize: 11, lineHeight: 16, letterSpacing: 1.2 },
  mono: { fontFamily: FONTS.mono, fontSize: 14, lineHeight: 20 },
});
