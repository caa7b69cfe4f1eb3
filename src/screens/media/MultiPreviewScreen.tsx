/*
 * Shows picked files before they are sent together, images in a grid and other files as rows, with
 * one message for them all. The files belong to the screen until onSend accepts them, and if it
 * goes before that, it discards them. The ref isSent carries this ownership from send to the
 * clean-up on unmount, and it also turns away a second send.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { roomBelow } from "@/components/metrics";
import { Picture } from "@/components/Picture";
import { TextField } from "@/components/TextField";
import { TopBar } from "@/components/TopBar";
import { useWriting } from "@/components/useWriting";
import { discardFiles } from "@/platform/files/discardFiles";
import { type ThemePalette, useTheme } from "@/theme";
import { formatSize } from "./formatSize";
import type { MultiPreviewAsset } from "./pickedMedia";

interface MultiPreviewScreenProps {
  /**
   * Has to stay the same while the screen is mounted, because the clean-up discards the list it
   * got at the first render.
   */
  assets: readonly MultiPreviewAsset[];
  recipientName: string;
  /**
   * Only has to take the screen away; the files are discarded by the unmount that follows.
   */
  onBack: () => void;
  /** False: nothing may be sent now, and all stays as it is. */
  onSend: (assets: readonly MultiPreviewAsset[], message: string) => boolean;
}

/**
 * Counts what is typed, before trimming, so spaces at the ends use up part of it.
 */
const MAX_LENGTH = 500;

/** Several files before they are sent together. They belong to the screen until then. */
export function MultiPreviewScreen(props: MultiPreviewScreenProps) {
  const { assets, recipientName, onBack, onSend } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const caption = useWriting();
  const [isSending, setSending] = useState(false);
  // A ref, because send and the clean-up must see a new value at once and not after the next
  // render.
  const isSent = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen goes
  useEffect(
    () => () => {
      // Runs however the screen goes, by the back button or otherwise. After an accepted send the
      // files are no longer the screen's to delete.
      if (!isSent.current) discardFiles(assets.map(({ asset }) => asset.uri));
    },
    [],
  );
  // The split is for display alone: the title's count and onSend take assets whole, in the order
  // given.
  const images = assets.filter(({ kind }) => kind === "image");
  const documents = assets.filter(({ kind }) => kind === "file");

  const send = () => {
    // The text field submits here too, so disabling the button alone wouldn't keep a second send
    // out.
    if (isSent.current) return;
    setSending(true);
    isSent.current = true; // before the screen goes
    // If onSend takes the screen away before it returns, the clean-up already finds true and
    // leaves the files alone. Then the answer counts: with three files and a refusal, isSent is
    // false again, so the user can retry, and leaving discards all three.
    isSent.current = onSend(assets, caption.current().trim());
    setSending(false);
  };

  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={`${assets.length} ${translate("multiPreview.title")}`}
        left={<BackButton t={t} onPress={onBack} />}
      />
      <ScrollView contentContainerStyle={styles.content}>
        <View>
          <AppText t={t} kind="label">
            {translate("multiPreview.sendTo")}
          </AppText>
          <AppText t={t} kind="strong" numberOfLines={1}>
            {recipientName}
          </AppText>
        </View>
        {images.length > 0 ? (
          <View style={styles.grid}>
            {images.map(({ asset }) => (
              <View key={asset.uri} style={styles.cell}>
                <View style={[styles.square, { backgroundColor: t.surface2 }]}>
                  <Picture uri={asset.uri} resizeMode="cover" style={StyleSheet.absoluteFill} />
                </View>
              </View>
            ))}
          </View>
        ) : null}
        {documents.map((document) => (
          <DocumentRow key={document.asset.uri} t={t} {...document} />
        ))}
      </ScrollView>
      <View style={[styles.line, { paddingBottom: roomBelow(bottom) }]}>
        <TextField
          t={t}
          multiline
          enterKeyHint="send"
          maxLength={MAX_LENGTH}
          placeholder={translate("multiPreview.captionPlaceholder")}
          {...caption.field}
          onSubmit={send}
          style={styles.grow}
        />
        <Pressable
          role="button"
          aria-label={translate("multiPreview.send")}
          disabled={isSending}
          onPress={send}
          style={({ pressed }) => [
            styles.send,
            { backgroundColor: t.accent },
            pressed && styles.pressed,
          ]}
        >
          {isSending ? (
            <ActivityIndicator color={t.accentInk} />
          ) : (
            <Icon name="Send" size={20} color={t.accentInk} />
          )}
        </Pressable>
      </View>
    </AboveKeyboard>
  );
}

/**
 * An empty or absent name gives the general label. Only an undefined size is left out; a size of 0
 * is still shown.
 */
function DocumentRow({ t, asset: { name, size } }: MultiPreviewAsset & { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  return (
    <View style={[styles.document, { backgroundColor: t.surface, borderRadius: t.radiusS }]}>
      <Icon name="PaperClip" size={20} color={t.accent} />
      <AppText t={t} numberOfLines={1} style={styles.grow}>
        {name || translate("multiPreview.file")}
      </AppText>
      {size === undefined ? null : (
        <AppText t={t} kind="caption">
          {formatSize(size)}
        </AppText>
      )}
    </View>
  );
}

/**
 * Three cells of 33.33% make 99.99% and fit in one row, while a rounding up to 33.34% would make
 * 100.02% and push the third to the next. The grid's margin of -2 takes back the outer padding of
 * the cells, so the pictures lie 4 apart and line up with the rest of the content.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: 16, padding: 16 },
  grid: { flexDirection: "row", flexWrap: "wrap", margin: -2 },
  cell: { width: "33.33%", padding: 2 },
  square: { aspectRatio: 1, borderRadius: 8, overflow: "hidden" },
  document: { flexDirection: "row", alignItems: "center", gap: 12, minHeight: 52, padding: 12 },
  line: {
    flexDirection: "row",
    alignItems: "flex-end",
    gap: 8,
    paddingHorizontal: 12,
    paddingTop: 8,
  },
  grow: { flex: 1 },
  send: { width: 48, height: 48, alignItems: "center", justifyContent: "center", borderRadius: 24 },
  pressed: { opacity: 0.8 },
});
