/*
 * Draws one channel post: its author and number, its media, its text or sticker, and a note if the
 * relay has lost it. Whether onDelete is given decides how the card behaves: with it, a long press
 * anywhere asks about deletion, and HoldContext hands the same function to the buttons inside,
 * which take touches themselves. Without it the card is a plain view and its text can be selected.
 */
import { memo, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { MediaImage } from "@/components/MediaImage";
import { HoldContext, MessageButton } from "@/components/MessageButton";
import { VaultSticker } from "@/components/stickers/VaultSticker";
import { useMounted } from "@/components/useMounted";
import { parseBlobUri } from "@/crypto/media";
import { ORVEL_ID_RE } from "@/net/relay";
import { FormattedText } from "@/screens/chats/bubble/FormattedText";
import { FONTS, type ThemePalette } from "@/theme";
import type { ChannelPostMedia, FeedPost } from "@/types/feed";
import { ChannelAudioBubble } from "./ChannelAudioBubble";

/**
 * The body has to be nothing else: "[sticker:vault_fox]" gives "vault_fox", while the same with a
 * word or a space around it stays text.
 */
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
  /** As the reader calls the author: what a post says of itself proves nothing. */
  author: string;
  /** The reader knows somebody else by that name. */
  hasNamesake: boolean;
  /** By the relay. */
  isLost: boolean;
  /** For the owner of the channel. */
  onDelete?: (post: FeedPost) => void;
  /** For what the relay has lost. */
  onSendAgain?: (post: FeedPost) => Promise<void>;
}

/**
 * memo compares the props one by one by identity, so a caller that passes a new callback or post
 * object at each render loses the benefit.
 */
export const Post = memo(function Post(props: PostProps) {
  const { t, post, isOwn, author, hasNamesake, isLost, onDelete, onSendAgain } = props;
  const { t: translate } = useTranslation();
  const { from, seqNum, media, body } = post;
  const look = [
    styles.post,
    { backgroundColor: t.surface, borderColor: isOwn ? t.accent : t.border },
  ];
  // Undefined without onDelete. The text is selectable only then, because selecting needs a long
  // press as well.
  const askToDelete = onDelete && (() => onDelete(post));
  // Media whose reference can't be parsed is left out, and the rest of the post still appears.
  const content = (
    <HoldContext value={askToDelete}>
      <View style={styles.header}>
        <Avatar t={t} seed={from} size={24} />
        <View style={styles.author}>
          <AppText
            t={t}
            kind="strong"
            color={isOwn ? t.accent : undefined}
            numberOfLines={1}
            style={!isOwn && ORVEL_ID_RE.test(author) && styles.authorId}
          >
            {isOwn ? translate("channels.you") : author}
          </AppText>
          {hasNamesake && !isOwn ? (
            <AppText t={t} kind="mono" color={t.textDim} style={styles.small}>
              {from}
            </AppText>
          ) : null}
        </View>
        <AppText t={t} kind="mono" color={t.textFaint} style={styles.small}>
          {`#${seqNum}`}
        </AppText>
      </View>
      {media && parseBlobUri(media.uri) ? <Media t={t} media={media} /> : null}
      <Body t={t} body={body} isSelectable={!askToDelete} />
      {isLost ? (
        <View style={styles.lost}>
          <AppText t={t} kind="secondary" color={t.danger}>
            {translate("channels.postLost")}
          </AppText>
          {isOwn && onSendAgain ? <SendAgain t={t} onPress={() => onSendAgain(post)} /> : null}
        </View>
      ) : null}
    </HoldContext>
  );
  if (!askToDelete) return <View style={look}>{content}</View>;
  return (
    <Pressable
      delayLongPress={DELETE_PRESS_MS}
      onLongPress={askToDelete}
      accessibilityHint={translate("channels.deletePostHint")}
      style={look}
    >
      {content}
    </Pressable>
  );
});

function SendAgain({ t, onPress }: { t: ThemePalette; onPress: () => Promise<void> }) {
  const { t: translate } = useTranslation();
  const [isSending, setSending] = useState(false);
  const mounted = useMounted();
  const send = async () => {
    // Disables the button until the attempt has ended, so one tap leads to one attempt.
    setSending(true);
    await onPress();
    // The post may have left the screen during the wait.
    if (mounted.current) setSending(false);
  };
  return (
    <MessageButton
      aria-busy={isSending}
      disabled={isSending}
      onPress={() => void send()}
      style={styles.again}
    >
      {isSending ? (
        <ActivityIndicator color={t.accent} />
      ) : (
        <AppText t={t} kind="strong" color={t.accent}>
          {translate("channels.sendAgain")}
        </AppText>
      )}
    </MessageButton>
  );
}

function Media({ t, media }: { t: ThemePalette; media: ChannelPostMedia }) {
  const { kind, uri, mime, w, h, durationMs } = media;
  if (kind === "audio") return <ChannelAudioBubble t={t} uri={uri} durationMs={durationMs} />;
  // Other kinds draw nothing, and the post keeps its text.
  if (kind !== "image") return null;
  // A picture of 100 by 900 has a ratio of 0.11, which is raised to 1/3: at a width of 280 it is
  // 840 high instead of 2520. One of 1600 by 800 keeps 2 and is 140 high. If a side is missing or
  // 0, 4/3 reserves a height of 210.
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
  isSelectable: boolean;
}

function Body({ t, body, isSelectable }: BodyProps) {
  // Without a match exec gives null; the empty array then leaves `sticker` undefined, and the body
  // is drawn as text.
  const [, sticker] = STICKER.exec(body) ?? [];
  if (sticker) {
    return (
      <View style={styles.sticker}>
        <VaultSticker stickerKey={sticker} size={112} />
      </View>
    );
  }
  // An empty body, as under a picture alone, gives null, so that the card's gap isn't added for
  // it.
  return body ? (
    <FormattedText
      t={t}
      body={body}
      isPlain
      selectable={isSelectable}
      style={[styles.body, { color: t.text }]}
    />
  ) : null;
}

/**
 * The image has no height of its own: it follows from the width and the ratio set in Media, also
 * where maxWidth makes it narrower than 280.
 */
const styles = StyleSheet.create({
  body: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 22 },
  post: { gap: 10, borderWidth: 1, borderRadius: 14, padding: 14 },
  header: { flexDirection: "row", alignItems: "center", gap: 8 },
  author: { flex: 1 },
  authorId: { fontFamily: FONTS.monoMedium, fontSize: 15 },
  small: { fontSize: 12 },
  lost: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", columnGap: 12 },
  again: { minHeight: 48, justifyContent: "center" },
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
