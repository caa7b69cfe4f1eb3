/*
 * Draws a panel with two tabs, one for GIFs found by a search and one for the stickers of
 * `VAULT_PACK`, and hands the chosen one to its parent. The search state comes from `useGifSearch`
 * in `GifPicker` and is passed down to `Gifs`, so it outlives both a change of tab and a hidden
 * panel. `Gifs` turns that state into a spinner, a notice or a grid. A press in either grid goes
 * through `pressOnce` before it reaches the parent's callback.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, useWindowDimensions, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { useBackStep } from "@/components/backSteps";
import { ErrorBoundary } from "@/components/ErrorBoundary";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { FlatList } from "@/components/lists";
import { VaultSticker } from "@/components/stickers/VaultSticker";
import { VAULT_PACK } from "@/components/stickers/vaultPack";
import { TextField } from "@/components/TextField";
import { TorImage } from "@/components/TorImage";
import { useOnePress } from "@/components/useOnePress";
import { useTheme } from "@/theme";
import type { GifResult } from "./gif/search";
import { useGifSearch } from "./gif/useGifSearch";

interface GifPickerProps {
  /**
   * While this is false nothing is drawn, but the component has to stay mounted: unmounting it
   * would lose the tab and the search.
   */
  visible: boolean;
  /** The back key. */
  onClose: () => void;
  /**
   * Gets the `url` of the result, not the `previewUrl` that the grid shows.
   */
  onSelectGif: (url: string) => void;
  /** As it stands in a message. */
  onSelectSticker: (token: string) => void;
}

/**
 * These words are also parts of translation keys: "gifs" leads to `gifPicker.gifs` and
 * `gifPicker.gifsTab`. A new tab needs both.
 */
type Tab = "gifs" | "stickers";
const TABS: readonly Tab[] = ["gifs", "stickers"];
const COLUMNS = 3;
const GAP = 6;
const MARGIN = 12;

/** What composers leave free at their end, for the navigation bar. The panel lies there too. */
const useRoomBelow = (): number => useSafeAreaInsets().bottom + 12;

/** A panel under the composer. It keeps what was searched for while it is hidden. */
export function GifPicker({ visible, onClose, onSelectGif, onSelectSticker }: GifPickerProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { height } = useWindowDimensions();
  const room = useRoomBelow();
  const [tab, setTab] = useState<Tab>("gifs");
  // The flag is true only while the GIF tab can be seen, so the hook can tell a hidden panel or
  // the sticker tab from a search in view.
  const gifs = useGifSearch(visible && tab === "gifs");
  // Without a handler while hidden, `onClose` isn't tied to the back key when there is nothing to
  // close.
  useBackStep(visible ? onClose : undefined);
  const pressOnce = useOnePress();
  // This has to come after the hooks above. React needs the same hooks in the same order on each
  // render, whether the panel is visible or not.
  if (!visible) return null;
  const openTab = (next: Tab) => {
    setTab(next);
    // Pressing the GIF tab is also a way to try again after a failure, even when that tab is
    // already open. Results that are there, or still loading, are left as they are.
    if (next === "gifs" && gifs.state?.kind === "failed") gifs.search();
  };
  // The panel takes 46% of the window, but at least 300, plus the room below, and the negative
  // margin pulls it down over that room. With a window of 800 and a bottom inset of 34, `room` is
  // 46, so the panel is 368 + 46 = 414 high and reaches 46 lower. The `key` on `ErrorBoundary`
  // mounts a new one for the other tab, so an error in one list doesn't keep the other from
  // showing.
  return (
    <View
      style={[
        styles.panel,
        {
          height: Math.max(300, Math.round(height * 0.46)) + room,
          marginBottom: -room,
          backgroundColor: t.surface,
          borderTopColor: t.divider,
        },
      ]}
    >
      <View role="tablist" style={styles.header}>
        {TABS.map((one) => (
          <Pressable
            key={one}
            role="tab"
            aria-selected={one === tab}
            aria-label={translate(`gifPicker.${one}Tab`)}
            onPress={() => openTab(one)}
            style={[styles.tab, { backgroundColor: one === tab ? t.accent : t.surface2 }]}
          >
            <AppText t={t} kind="label" color={one === tab ? t.accentInk : t.textDim}>
              {translate(`gifPicker.${one}`)}
            </AppText>
          </Pressable>
        ))}
      </View>
      {tab === "gifs" ? (
        <View style={styles.search}>
          <TextField
            t={t}
            keyboard="search"
            aria-label={translate("gifPicker.searchA11y")}
            placeholder={translate("gifPicker.search")}
            icon={<Icon name="Search" size={18} color={t.textDim} />}
            value={gifs.query}
            onChange={gifs.type}
            onSubmit={gifs.search}
            trailing={
              gifs.query ? (
                <IconButton
                  t={t}
                  icon="X"
                  size={18}
                  label={translate("gifPicker.clear")}
                  onPress={gifs.clear}
                />
              ) : undefined
            }
          />
          <AppText t={t} kind="caption">
            {translate("chat.gifProviderNotice")}
          </AppText>
        </View>
      ) : null}
      <ErrorBoundary key={tab}>
        {tab === "gifs" ? (
          <Gifs search={gifs} onSelect={(url) => pressOnce(() => onSelectGif(url))} />
        ) : (
          <Stickers onSelect={(token) => pressOnce(() => onSelectSticker(token))} />
        )}
      </ErrorBoundary>
    </View>
  );
}

interface GifsProps {
  /**
   * Owned by `GifPicker`. Calling the hook in here instead would drop the query and its results
   * whenever the sticker tab is opened.
   */
  search: ReturnType<typeof useGifSearch>;
  onSelect: (url: string) => void;
}

function Gifs({ search, onSelect }: GifsProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { width } = useWindowDimensions();
  const paddingBottom = useRoomBelow();
  const { state } = search;
  // No state yet looks the same as loading, so the first view is a spinner and not an empty grid.
  if (!state || state.kind === "loading") {
    return (
      <View style={styles.notice}>
        <ActivityIndicator size="large" color={t.accent} />
        <AppText t={t} kind="label">
          {translate("gifPicker.loading")}
        </AppText>
      </View>
    );
  }
  // A search without results shares this notice with a failed one. The order of the two checks
  // counts, because `gifs` can be read only once "failed" is ruled out.
  if (state.kind === "failed" || state.gifs.length === 0) {
    const hasFailed = state.kind === "failed";
    // Of the failures, `isOffered` tells one that may pass from a relay that has no GIFs. Both get
    // the retry button, while an empty result gets none.
    const text = !hasFailed
      ? "gifPicker.noneFound"
      : state.isOffered
        ? "gifPicker.unreachable"
        : "gifPicker.notOffered";
    return (
      <View style={styles.notice}>
        <Icon name="Globe" size={32} color={t.textDim} />
        <AppText t={t} kind="strong">
          {translate("gifPicker.unavailable")}
        </AppText>
        <AppText t={t} kind="secondary" style={styles.centred}>
          {translate(text)}
        </AppText>
        {hasFailed ? (
          <GhostButton
            t={t}
            full={false}
            label={translate("common.retry")}
            aria-label={translate("gifPicker.retryA11y")}
            onPress={search.search}
            style={styles.retry}
          />
        ) : null}
      </View>
    );
  }
  // What is left after both margins and the gaps between columns, shared equally. For a window 390
  // wide: 390 - 24 - 12 = 354, so a cell is 118 wide.
  const cellWidth = (width - 2 * MARGIN - (COLUMNS - 1) * GAP) / COLUMNS;
  // The place is part of the key because the same id may turn up twice in the results, and React
  // needs keys that differ. `paddingBottom` lets the last row scroll clear of the navigation bar
  // that the panel lies under.
  return (
    <FlatList
      data={state.gifs}
      numColumns={COLUMNS}
      maxToRenderPerBatch={10}
      windowSize={8}
      removeClippedSubviews={false}
      keyExtractor={({ id }, place) => `${id} ${place}`}
      columnWrapperStyle={styles.columns}
      contentContainerStyle={[styles.grid, { paddingBottom }]}
      renderItem={({ item }) => <Gif gif={item} width={cellWidth} onSelect={onSelect} />}
    />
  );
}

interface GifProps {
  gif: GifResult;
  width: number;
  onSelect: (url: string) => void;
}

function Gif({ gif, width, onSelect }: GifProps) {
  const { t: translate } = useTranslation();
  const { t } = useTheme();
  // Keeps the shape of the GIF within 80 to 160. In a cell 118 wide, 200 x 100 would give 59 and
  // becomes 80, and 100 x 200 would give 236 and becomes 160. A height of 0 counts as 1, so it
  // can't be a divisor of 0; a width of 0 makes the quotient infinite, and the cap brings that to
  // 160 too.
  const height = Math.max(80, Math.min(160, width / (gif.width / Math.max(gif.height, 1))));
  return (
    <Pressable
      role="button"
      aria-label={translate("gifPicker.select")}
      onPress={() => onSelect(gif.url)}
      style={({ pressed }) => [
        styles.gif,
        { width, height, backgroundColor: t.surface2 },
        pressed && styles.pressed,
      ]}
    >
      <TorImage uri={gif.previewUrl} resizeMode="cover" style={styles.fill} />
    </Pressable>
  );
}

/**
 * The pack ships with the app, so there is no loading or failed state here. A press passes on the
 * text token, `[sticker:` with the key and `]`, instead of a picture.
 */
function Stickers({ onSelect }: { onSelect: (token: string) => void }) {
  const { t: translate } = useTranslation();
  const { t } = useTheme();
  const paddingBottom = useRoomBelow();
  return (
    <FlatList
      data={VAULT_PACK}
      numColumns={4}
      keyExtractor={({ key }) => key}
      columnWrapperStyle={styles.stickers}
      contentContainerStyle={[styles.grid, styles.stickers, { paddingBottom }]}
      renderItem={({ item: { key, label } }) => (
        <Pressable
          role="button"
          aria-label={translate("gifPicker.sticker", { name: label })}
          onPress={() => onSelect(`[sticker:${key}]`)}
          style={({ pressed }) => [
            styles.sticker,
            { borderColor: t.border },
            pressed && styles.pressed,
          ]}
        >
          <View style={styles.drawn}>
            <VaultSticker stickerKey={key} size={72} />
          </View>
        </Pressable>
      )}
    />
  );
}

/**
 * `grid` and `columns` take the same `MARGIN` and `GAP` as the sum for `cellWidth`. With other
 * numbers here, three cells would no longer fill a row exactly. In the sticker list `stickers`
 * comes after `grid`, so its gap of 8 replaces the 6.
 */
const styles = StyleSheet.create({
  panel: { marginTop: 8, borderTopWidth: 1 },
  header: { flexDirection: "row", gap: 8, paddingHorizontal: MARGIN, paddingVertical: 10 },
  tab: { minHeight: 36, justifyContent: "center", paddingHorizontal: 16, borderRadius: 18 },
  search: { gap: 6, paddingHorizontal: MARGIN, paddingBottom: 10 },
  notice: { flex: 1, alignItems: "center", justifyContent: "center", gap: 8, padding: 16 },
  centred: { textAlign: "center" },
  retry: { alignSelf: "center" },
  grid: { gap: GAP, paddingHorizontal: MARGIN },
  columns: { gap: GAP },
  gif: { borderRadius: 10, overflow: "hidden" },
  fill: { flex: 1 },
  pressed: { opacity: 0.7 },
  stickers: { gap: 8 },
  /** Words of a sticker are as wide at any size. */
  drawn: { transform: [{ scale: 0.8 }] },
  sticker: {
    flex: 1,
    aspectRatio: 1,
    alignItems: "center",
    justifyContent: "center",
    borderWidth: 1,
    borderRadius: 14,
    backgroundColor: "#10151b",
  },
});
