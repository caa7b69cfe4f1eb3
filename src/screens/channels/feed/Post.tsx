import { memo } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { MediaImage } from "@/components/MediaImage";
import { VaultSticker } from "@/components/stickers/VaultSticker";
import { parseBlobUri } from "@/crypto/media";
import { FormattedText } from "@/screens/chats/bubble/FormattedText";
import { FONTS, type ThemePalette } from "@/theme";
import type { ChannelPostMedia, FeedPost } from "@/types/feed";
import { ChannelAudioBubble } from "./ChannelAudioBubble";

const STICKER = /^\[sticker:(vault_\w+)\]$/;
const IMAGE_WIDTH = 280;
const USUAL_RATIO = 4 / 3;
/** Width to height: no picture is drawn higher than three times its width. */
const NARROWEST = 1 / 3;
const DELETE_PRESS_MS = 350;

interface PostProps {
  t: ThemePalette;
  post: FeedPost;
  isOwn: boolean;
  /** For the owner of the channel. */
  onDelete?: (post: FeedPost) => void;
}

export const Post = memo(function Post({ t, post, isOwn, onDelete }: PostProps) {
  const { t: translate } = useTranslation();
  const { from, senderName, seqNum, media, body } = post;
  return (
    <Pressable
      disabled={!onDelete}
      delayLongPress={DELETE_PRESS_MS}
      onLongPress={() => onDelete?.(post)}
      accessibilityHint={onDelete ? translate("channels.deletePostHint") : undefined}
      style={[
        styles.post,
        { backgroundColor: t.surface, borderColor: isOwn ? t.accent : t.border },
      ]}
    >
      <View style={styles.header}>
        <Avatar t={t} seed={from} size={24} />
        <AppText
          t={t}
          kind="strong"
          color={isOwn ? t.accent : undefined}
          numberOfLines={1}
          style={styles.author}
        >
          {isOwn ? translate("channels.you") : (senderName ?? from)}
        </AppText>
        <AppText t={t} kind="mono" color={t.textFaint} style={styles.number}>
          {`#${seqNum}`}
        </AppText>
      </View>
      {media && parseBlobUri(media.uri) ? <Media t={t} media={media} /> : null}
      <Body t={t} body={body} canSelect={!onDelete} />
    </Pressable>
  );
});

function Media({ t, media }: { t: ThemePalette; media: ChannelPostMedia }) {
  const { kind, uri, mime, w, h, durationMs } = media;
  if (kind === "audio") return <ChannelAudioBubble t={t} uri={uri} durationMs={durationMs} />;
  if (kind !== "image") return null;
  const aspectRatio = w && h ? Math.max(w / h, NARROWEST) : USUAL_RATIO;
  return (
    <MediaImage
      uri={uri}
      ext={mime === "image/gif" ? "gif" : "jpg"}
      accent={t.accent}
      style={[styles.image, { aspectRatio, backgroundColor: t.surface2 }]}
    />
  );
}

interface BodyProps {
  t: ThemePalette;
  body: string;
  /** Else a long press does something else. */
  canSelect: boolean;
}

function Body({ t, body, canSelect }: BodyProps) {
  const [, sticker] = STICKER.exec(body) ?? [];
  if (sticker) {
    return (
      <View style={styles.sticker}>
        <VaultSticker stickerKey={sticker} size={112} />
      </View>
    );
  }
  return body ? (
    <FormattedText
      t={t}
      body={body}
      isPlain
      selectable={canSelect}
      style={[styles.body, { color: t.text }]}
    />
  ) : null;
}

const styles = StyleSheet.create({
  body: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 22 },
  post: { gap: 10, borderWidth: 1, borderRadius: 14, padding: 14 },
  header: { flexDirection: "row", alignItems: "center", gap: 8 },
  author: { flex: 1 },
  number: { fontSize: 12 },
  image: { width: IMAGE_WIDTH, maxWidth: "100%", borderRadius: 10, overflow: "hidden" },
  sticker: {
    width: 120,
    height: 120,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: 16,
    backgroundColor: "#0a0e0d", // in every palette, as in chats
  },
});
