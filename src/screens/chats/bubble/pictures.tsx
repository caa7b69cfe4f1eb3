/*
 * Draws the bubbles of messages that carry a picture, several attachments or a single file, and
 * the placeholder for media that isn't loaded yet. Each puts its content into the common frame and
 * takes message, colours and side from the bubble's context. Taps on pictures go out to the caller
 * with the message's id and a list of addresses, while taps on files end in openAttachment.
 * Whether the placeholder stands in for the media is up to the caller, who is told of a tap by
 * onLoad.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { MediaImage } from "@/components/MediaImage";
import { captionOf } from "@/socket/bodyMarkers";
import { FONTS } from "@/theme";
import type { MessageAttachment } from "@/types/message";
import { AttachmentGrid, isVisual, nameOf } from "./AttachmentGrid";
import { BubbleText } from "./BubbleText";
import { type BubbleContext, Frame, inkOf } from "./Frame";
import { openAttachment } from "./openAttachment";
import { plainLabel } from "./plainLabel";
import { useFileOpening } from "./useFileOpening";

/**
 * The index points into the given addresses, not into the message's attachments.
 */
export type OnImagePress = (messageId: string, uris: readonly string[], index: number) => void;

interface PictureBubbleProps {
  context: BubbleContext;
  uri: string;
  onImagePress: OnImagePress;
}

/**
 * The viewer gets a list of one, so that a single picture opens through the same callback as one
 * of many.
 */
export function PictureBubble({ context, uri, onImagePress }: PictureBubbleProps) {
  const { t, m } = context;
  const { t: translate } = useTranslation();
  return (
    <Frame
      context={context}
      label={translate("attachSheet.image")}
      onPress={() => onImagePress(m.id, [uri], 0)}
      style={styles.picture}
    >
      <MediaImage
        isInButton
        uri={uri}
        accent={t.accent}
        style={[styles.image, { backgroundColor: t.surface2 }]}
      />
      <Caption context={context} />
    </Frame>
  );
}

/**
 * An empty body draws nothing at all, as even an empty text would add its padding below the
 * picture.
 */
const Caption = ({ context }: { context: BubbleContext }) =>
  context.m.body ? (
    <BubbleText context={context} body={context.m.body} style={styles.caption} />
  ) : null;

interface AttachmentsBubbleProps {
  context: BubbleContext;
  attachments: readonly MessageAttachment[];
  onImagePress: OnImagePress;
}

export function AttachmentsBubble({ context, attachments, onImagePress }: AttachmentsBubbleProps) {
  const { t, m, me } = context;
  const { t: translate } = useTranslation();
  // Files are left out, so the index that comes back from the grid has to count visual attachments
  // only. With a file, a picture and another picture, the last one has index 1 here.
  const uris = attachments.filter(isVisual).map(({ uri }) => uri);
  return (
    <Frame context={context} label={translate("chat.withAttachments")} isBare>
      <AttachmentGrid
        t={t}
        attachments={attachments}
        isMe={me}
        caption={captionOf(m)}
        onImagePress={(_, index) => onImagePress(m.id, uris, index)}
        onFilePress={(attachment) => openAttachment(attachment.uri, nameOf(attachment), me)}
      />
    </Frame>
  );
}

/**
 * The message's body is the file's name. It is cleaned of control and direction characters before
 * it is shown, and the same cleaned name goes to the app that opens the file.
 */
export function FileBubble({ context }: { context: BubbleContext }) {
  const { t, m, me } = context;
  const { t: translate } = useTranslation();
  const ink = inkOf(context);
  const { mediaUri, body } = m;
  // A body with nothing left after cleaning falls back to the translated word, so the bubble and
  // its label are never without a name.
  const name = plainLabel(body) || translate("multiPreview.file");
  // The spinner stays until openAttachment has settled, download included, and taps in the
  // meantime are dropped. A failure ends it as well.
  const [isOpening, open] = useFileOpening(async () => {
    // The side of the message counts as ownership here: for a received one, openAttachment goes on
    // only with a "blob:" address.
    if (mediaUri) await openAttachment(mediaUri, name, me);
  });
  // Without an address there is nothing to open, so the frame gets no press handler.
  return (
    <Frame context={context} label={name} onPress={mediaUri ? open : undefined}>
      <View style={styles.file}>
        {isOpening ? (
          <ActivityIndicator size={18} color={ink} />
        ) : (
          <Icon name="PaperClip" size={18} color={ink} />
        )}
        <AppText t={t} kind="secondary" color={ink} numberOfLines={2} style={styles.shrink}>
          {name}
        </AppText>
      </View>
    </Frame>
  );
}

/** Whether drawing these asks a relay for something. */
export const loadsItself = (attachments: readonly MessageAttachment[]): boolean =>
  attachments.some(({ type }) => type === "image");

/** In place of media whose download would tell a stranger that the message was read. */
export function UnaskedMedia({ context, onLoad }: { context: BubbleContext; onLoad: () => void }) {
  // Drawing this asks for no media: it shows an icon and a label, and the caption, which has come
  // with the message.
  const { t: translate } = useTranslation();
  const { t } = context;
  const label = translate("chat.previewShowImage");
  return (
    <Frame context={context} label={label} onPress={onLoad} style={styles.picture}>
      <View style={[styles.image, styles.unasked, { backgroundColor: t.surface2 }]}>
        <Icon name="Image" size={28} color={t.textDim} />
        <AppText t={t} kind="label">
          {label}
        </AppText>
      </View>
      <Caption context={context} />
    </Frame>
  );
}

/**
 * The picture and its placeholder share the size of 220 by 180, so the bubble doesn't jump when
 * one replaces the other.
 */
const styles = StyleSheet.create({
  picture: { width: 220 },
  image: { width: 220, height: 180 },
  unasked: { alignItems: "center", justifyContent: "center", gap: 10 },
  caption: {
    fontFamily: FONTS.regular,
    fontSize: 14,
    lineHeight: 18,
    paddingHorizontal: 12,
    paddingVertical: 8,
  },
  file: { flexDirection: "row", alignItems: "center", gap: 10, minHeight: 44, padding: 12 },
  shrink: { flexShrink: 1, minWidth: 0 },
});
