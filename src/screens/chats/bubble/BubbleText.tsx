/*
 * Draws a message body as formatted text, with palette, side and ink taken from the bubble's
 * context.
 */
import type { StyleProp, TextStyle } from "react-native";
import { FormattedText } from "./FormattedText";
import { type BubbleContext, inkOf } from "./Frame";

interface BubbleTextProps {
  context: BubbleContext;
  body: string;
  /**
   * Cannot change the colour, as the ink is applied after it.
   */
  style?: StyleProp<TextStyle>;
}

/** What is written in a bubble, in its ink. */
export const BubbleText = ({ context, body, style }: BubbleTextProps) => (
  <FormattedText
    t={context.t}
    body={body}
    onAccent={context.me}
    style={[style, { color: inkOf(context) }]}
  />
);
