/*
 * Draws a text message: the quoted message if there is one, the text itself, and a preview of a
 * link found in it. The preview is given the sender as its peer, or the chat where the message
 * names no sender, and decides by that peer whether it may fetch at once.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { MessageButton } from "@/components/MessageButton";
import { FONTS } from "@/theme";
import type { Message } from "@/types/message";
import { BubbleText } from "./BubbleText";
import { type BubbleContext, Frame, inkOf } from "./Frame";
import { bubbleKind } from "./kind";
import { LinkPreview } from "./LinkPreview";
import { linkToPreview } from "./markup";
import { pictureName, quotedText } from "./quotedText";

/** A longer text isn't searched: the preview is for messages that are about their link. */
const MAX_SEARCHED_LENGTH = 10_000;

interface TextBubbleProps {
  context: BubbleContext;
  quoted?: Message;
  onQuotePress: (quoted: Message) => void;
  /** False while nobody outside may learn that the message was read. */
  mayPreview: boolean;
}

export function TextBubble({ context, quoted, onQuotePress, mayPreview }: TextBubbleProps) {
  const { t, m } = context;
  // With mayPreview false the text isn't even searched, and LinkPreview is never mounted, so
  // neither a fetch nor an offer can come from it.
  const link = mayPreview ? linkToPreview(m.body.slice(0, MAX_SEARCHED_LENGTH)) : null;
  return (
    <Frame context={context} style={styles.text}>
      {quoted ? (
        <Quote context={context} quoted={quoted} onPress={() => onQuotePress(quoted)} />
      ) : null}
      <BubbleText context={context} body={m.body} style={styles.body} />
      {link ? <LinkPreview url={link} peerId={m.senderId ?? m.chatId} t={t} /> : null}
    </Frame>
  );
}

interface QuoteProps {
  context: BubbleContext;
  quoted: Message;
  onPress: () => void;
}

function Quote({ context, quoted, onPress }: QuoteProps) {
  const { t, me } = context;
  const { t: translate } = useTranslation();
  // The quote's bar takes this colour on an own bubble and the accent on a received one.
  const ink = inkOf(context);
  // Asks the same function that sorts messages into bubbles, so a quoted picture is named as one
  // instead of having its body shown.
  const isPicture = bubbleKind(quoted).kind === "image";
  return (
    <MessageButton
      onPress={onPress}
      style={[styles.quote, { borderLeftColor: me ? ink : t.accent }]}
    >
      <AppText t={t} kind="caption" color={ink} numberOfLines={2}>
        {isPicture ? pictureName(translate) : quotedText(quoted, translate)}
      </AppText>
    </MessageButton>
  );
}

const styles = StyleSheet.create({
  text: { paddingHorizontal: 14, paddingVertical: 9, gap: 6 },
  body: { fontFamily: FONTS.regular, fontSize: 15, lineHeight: 20 },
  quote: { borderLeftWidth: 3, paddingLeft: 8, opacity: 0.8 },
});
