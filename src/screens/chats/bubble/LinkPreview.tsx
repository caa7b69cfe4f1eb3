/*
 * Shows a card for a link in a message, or an offer to fetch one. LinkPreview first looks up what
 * linkPreviewOf already knows, and fetches only if that is undefined and fetching is allowed,
 * either by the settings or by a tap on the Offer. The result passes through three values:
 * undefined while nothing is known, null when there is nothing to show, and an object that Card
 * draws. Card has a second question of its own, since the image is not mounted before a tap.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Linking, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { MessageButton } from "@/components/MessageButton";
import { TorImage } from "@/components/TorImage";
import { useContacts } from "@/store/contacts";
import { usePreferences } from "@/store/preferences";
import type { ThemePalette } from "@/theme";
import { fetchLinkPreview, type LinkPreviewData, linkPreviewOf } from "./linkPreviews";

interface LinkPreviewProps {
  url: string;
  /** Who has sent it, also in a group; of an own one, to whom. */
  peerId: string;
  t: ThemePalette;
}

/**
 * What a linked page is about, as the home relay tells it, which reads the page for that. Its owner may be
 * whoever has sent the link, and would know that the chat has been opened: who sends them no read receipts
 * is asked first.
 */
export function LinkPreview({ url, peerId, t }: LinkPreviewProps) {
  // A peer that isn't among the contacts counts as not blocked, because undefined === true is
  // false.
  const isBlocked = useContacts((s) => s.get(peerId)?.blocked === true);
  const tellsReading = usePreferences((s) => s.readReceipts) && !isBlocked;
  // Holds the url that was tapped for, not a flag. If the component is given another url, the old
  // consent no longer matches and has to be given again.
  const [askedFor, setAskedFor] = useState("");
  // The url is kept beside its data so that a result for an earlier link is never drawn under the
  // present one.
  const [fetched, setFetched] = useState<{ url: string; data: LinkPreviewData | null } | null>(
    null,
  );
  const isAskedFor = askedFor === url;
  const mayFetch = tellsReading || isAskedFor;
  const known = linkPreviewOf(url);
  useEffect(() => {
    // Null counts as known too, so a page that had nothing to show isn't fetched again from here.
    if (!mayFetch || known !== undefined) return;
    let isWanted = true;
    void fetchLinkPreview(url).then((data) => {
      if (isWanted) setFetched({ url, data });
    });
    // Runs on unmount and before the effect runs again. The request itself goes on, but its late
    // answer no longer sets state.
    return () => {
      isWanted = false;
    };
  }, [url, known, mayFetch]);
  // What is known wins. For example, with known undefined and fetched for another url, data stays
  // undefined, which means still waiting, and not null.
  const data = known === undefined && fetched?.url === url ? fetched.data : known;
  if (data) return <Card url={url} t={t} data={data} />;
  // Where fetching needs no consent, waiting and an empty result both draw nothing. Otherwise a
  // known null is hidden unless the user has asked, as a tap deserves an answer.
  if (tellsReading || (data === null && !isAskedFor)) return null;
  return (
    <Offer t={t} isAskedFor={isAskedFor} isOver={data === null} onPress={() => setAskedFor(url)} />
  );
}

interface OfferProps {
  t: ThemePalette;
  isAskedFor: boolean;
  /** There is nothing to show. */
  isOver: boolean;
  onPress: () => void;
}

function Offer({ t, isAskedFor, isOver, onPress }: OfferProps) {
  const { t: translate } = useTranslation();
  // The order matters: isOver is tested first, because isAskedFor stays true after the fetch has
  // ended and would keep the label at loading.
  const label = isOver ? "chat.previewNone" : isAskedFor ? "common.loading" : "chat.previewShow";
  return (
    <MessageButton
      accessibilityHint={isAskedFor ? undefined : translate("chat.previewShowHint")}
      disabled={isAskedFor}
      onPress={onPress}
      style={[styles.card, styles.offer, { backgroundColor: t.surface, borderLeftColor: t.accent }]}
    >
      <AppText t={t} kind="caption" color={isAskedFor ? undefined : t.accent}>
        {translate(label)}
      </AppText>
    </MessageButton>
  );
}

interface CardProps {
  url: string;
  t: ThemePalette;
  data: LinkPreviewData;
}

function Card({ url, t, data: { title, description, image } }: CardProps) {
  const { t: translate } = useTranslation();
  // Starts as false for each mounted card, so TorImage isn't mounted, and the image not asked for
  // here, until its placeholder is tapped.
  const [showsImage, setShowsImage] = useState(false);
  return (
    <MessageButton
      role="link"
      aria-label={title ?? url}
      onPress={() => void Linking.openURL(url).catch(() => {})}
      style={[styles.card, { backgroundColor: t.surface, borderLeftColor: t.accent }]}
    >
      <View style={styles.texts}>
        {title ? (
          <AppText t={t} kind="strong" numberOfLines={2} style={styles.title}>
            {title}
          </AppText>
        ) : null}
        {description ? (
          <AppText t={t} kind="caption" numberOfLines={2}>
            {description}
          </AppText>
        ) : null}
        <AppText t={t} kind="mono" color={t.accent} numberOfLines={1} style={styles.url}>
          {url}
        </AppText>
      </View>
      {image && showsImage ? (
        <TorImage
          uri={image}
          resizeMode="cover"
          aria-label={title ?? translate("chat.previewImage")}
          style={styles.image}
        />
      ) : null}
      {image && !showsImage ? (
        <MessageButton
          accessibilityHint={translate("chat.previewImageHint")}
          onPress={() => setShowsImage(true)}
          style={[styles.image, styles.ask, { backgroundColor: t.surface2 }]}
        >
          <AppText t={t} kind="caption" numberOfLines={2} style={styles.centred}>
            {translate("chat.previewShowImage")}
          </AppText>
        </MessageButton>
      ) : null}
    </MessageButton>
  );
}

const styles = StyleSheet.create({
  card: { flexDirection: "row", borderLeftWidth: 3, borderRadius: 8, overflow: "hidden" },
  texts: { flex: 1, gap: 2, padding: 10 },
  title: { fontSize: 14, lineHeight: 18 },
  url: { fontSize: 11, lineHeight: 15 },
  image: { width: 80, minHeight: 80 },
  offer: { minHeight: 44, alignItems: "center", paddingHorizontal: 10 },
  ask: { alignItems: "center", justifyContent: "center", padding: 6 },
  centred: { textAlign: "center" },
});
