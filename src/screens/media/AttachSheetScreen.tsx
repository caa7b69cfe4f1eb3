/*
 * Draws the tiles from which something is attached to a chat. Photo, camera and video are handled
 * here through `useAttachPickers`, which gets the chat and the callbacks; the other tiles only
 * report their id to `onPick`. While a pick is being worked on, a spinner takes the place of the
 * tiles, so that no second one can be started from them.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, useWindowDimensions, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { Page } from "@/components/Page";
import type { PickedFile } from "@/platform/pickers/types";
import { type ThemePalette, useTheme } from "@/theme";
import { useAttachPickers } from "./useAttachPickers";

/** What the sheet doesn't pick itself. */
export type AttachEntry = "file" | "viewoncesend" | "scheduled" | "location" | "contact";

interface AttachSheetScreenProps {
  chatId: string;
  isGroup?: boolean;
  onBack: () => void;
  onPick: (entry: AttachEntry) => void;
  onMultipleImages: (images: PickedFile[]) => void;
}

interface Tile {
  /**
   * The three ids beside `AttachEntry` must be the ones that `pick` has functions for, as the id
   * is used as its key.
   */
  id: AttachEntry | "photo" | "camera" | "video";
  icon: IconName;
  /**
   * `label` and `sub` are the last parts of keys under `attachSheet.`, and not texts to be shown.
   */
  label: string;
  sub: string;
  /**
   * Leaves the tile out in a group. Missing means that it is shown everywhere.
   */
  isDirectOnly?: boolean;
}

/**
 * Drawn in this order. A direct chat shows all eight; a group loses the three marked ones and
 * keeps photo, camera, file, video and contact.
 */
const TILES: readonly Tile[] = [
  { id: "photo", icon: "Image", label: "photo", sub: "gallery" },
  { id: "camera", icon: "Camera", label: "camera", sub: "exifRemoved" },
  { id: "file", icon: "File", label: "file", sub: "anyType" },
  { id: "video", icon: "Video", label: "video", sub: "videoGallery" },
  { id: "viewoncesend", icon: "Eye", label: "viewOnce", sub: "viewOnceSub", isDirectOnly: true },
  { id: "scheduled", icon: "Timer", label: "scheduled", sub: "delayedSend", isDirectOnly: true },
  { id: "location", icon: "MapPin", label: "location", sub: "temporary", isDirectOnly: true },
  { id: "contact", icon: "Contact", label: "contact", sub: "shareId" },
];

/** From which the user adds something to the chat below it. */
export function AttachSheetScreen(props: AttachSheetScreenProps) {
  const { chatId, isGroup = false, onBack, onPick, onMultipleImages } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { isBusy, pick } = useAttachPickers({ chatId, onBack, onMultipleImages });
  return (
    <Page t={t} title={translate("attachSheet.title")} onBack={onBack}>
      {isBusy ? (
        <View role="status" style={styles.busy}>
          <ActivityIndicator color={t.accent} size="large" />
          <AppText t={t} kind="label">
            {translate("attachSheet.loading")}
          </AppText>
        </View>
      ) : (
        <>
          <AppText t={t} kind="secondary">
            {translate("attachSheet.cryptoWarning")}
          </AppText>
          <View style={styles.tiles}>
            {TILES.filter(({ isDirectOnly }) => !isGroup || !isDirectOnly).map((tile) => (
              <TileButton
                key={tile.id}
                t={t}
                tile={tile}
                onPress={() => {
                  const { id } = tile;
                  // Past this check the type of `id` is narrowed to `AttachEntry`. A new tile that
                  // belongs to neither side is thus found by the type checker.
                  if (id === "photo" || id === "camera" || id === "video") void pick[id]();
                  else onPick(id);
                }}
              />
            ))}
          </View>
        </>
      )}
    </Page>
  );
}

/** With smaller letters, or on a wider phone, two tiles stand side by side. */
const TWO_FIT_FROM_PX = 312;

/**
 * Dividing by the font scale measures the width in letters, so to speak. A window of 360 at scale
 * 1 gives 360 and keeps two tiles in a line; at scale 1.3 it gives about 277, less than 312, and
 * each tile takes a line of its own.
 */
function TileButton({ t, tile, onPress }: { t: ThemePalette; tile: Tile; onPress: () => void }) {
  const { t: translate } = useTranslation();
  const { width, fontScale } = useWindowDimensions();
  const isOutlined = tile.id === "viewoncesend";
  const label = translate(`attachSheet.${tile.label}`);
  return (
    <Pressable
      role="button"
      aria-label={label}
      onPress={onPress}
      style={({ pressed }) => [
        styles.tile,
        width / fontScale < TWO_FIT_FROM_PX && styles.row,
        { borderRadius: t.radius, borderColor: isOutlined ? t.accent : t.border },
        { backgroundColor: pressed ? t.surface2 : t.surface },
      ]}
    >
      <Icon name={tile.icon} size={24} color={t.accent} />
      <View style={styles.texts}>
        <AppText t={t} kind="strong">
          {label}
        </AppText>
        <AppText t={t} kind="label">
          {translate(`attachSheet.${tile.sub}`)}
        </AppText>
      </View>
    </Pressable>
  );
}

/**
 * Two tiles of 40% and their gap fit in a line and grow to fill it, while a third would go beyond
 * 100%. A last tile without a neighbour grows to the full width. `row` comes after `tile` in the
 * style list, so that its values win.
 */
const styles = StyleSheet.create({
  busy: { flex: 1, alignItems: "center", justifyContent: "center", gap: 16 },
  texts: { flexShrink: 1 },
  tiles: { flexDirection: "row", flexWrap: "wrap", gap: 12 },
  tile: {
    flexBasis: "40%",
    flexGrow: 1,
    minHeight: 104,
    justifyContent: "space-between",
    gap: 12,
    padding: 14,
    borderWidth: 1,
  },
  row: {
    flexBasis: "100%",
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "flex-start",
    minHeight: 72,
  },
});
