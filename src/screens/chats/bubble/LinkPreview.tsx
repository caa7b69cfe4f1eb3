import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Linking, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { TorImage } from "@/components/TorImage";
import type { ThemePalette } from "@/theme";
import { fetchLinkPreview, type LinkPreviewData, linkPreviewOf } from "./linkPreviews";

/** What a linked page is about, as the home relay tells it. */
export function LinkPreview({ url, t }: { url: string; t: ThemePalette }) {
  const [fetched, setFetched] = useState<{ url: string; data: LinkPreviewData | null } | null>(
    null,
  );
  const known = linkPreviewOf(url);
  useEffect(() => {
    if (known !== undefined) return;
    let isWanted = true;
    void fetchLinkPreview(url).then((data) => {
      if (isWanted) setFetched({ url, data });
    });
    return () => {
      isWanted = false;
    };
  }, [url, known]);
  const data = known ?? (fetched?.url === url ? fetched.data : null);
  return data ? <Card url={url} t={t} data={data} /> : null;
}

interface CardProps {
  url: string;
  t: ThemePalette;
  data: LinkPreviewData;
}

function Card({ url, t, data: { title, description, image } }: CardProps) {
  const { t: translate } = useTranslation();
  const [showsImage, setShowsImage] = useState(false);
  return (
    <Pressable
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
        <Pressable
          role="button"
          accessibilityHint={translate("chat.previewImageHint")}
          onPress={() => setShowsImage(true)}
          style={[styles.image, styles.ask, { backgroundColor: t.surface2 }]}
        >
          <AppText t={t} kind="caption" numberOfLines={2} style={styles.centred}>
            {translate("chat.previewShowImage")}
          </AppText>
        </Pressable>
      ) : null}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  card: { flexDirection: "row", borderLeftWidth: 3, borderRadius: 8, overflow: "hidden" },
  texts: { flex: 1, gap: 2, padding: 10 },
  title: { fontSize: 14, lineHeight: 18 },
  url: { fontSize: 11, lineHeight: 15 },
  image: { width: 80, minHeight: 80 },
  ask: { alignItems: "center", justifyContent: "center", padding: 6 },
  centred: { textAlign: "center" },
});
