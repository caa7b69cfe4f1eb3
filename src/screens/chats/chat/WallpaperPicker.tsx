/*
 * Lets the user choose the wallpaper of one contact from a grid of small live drawings in a modal.
 * A press marks the cell, saves the option and tells the parent, but leaves the window open, so
 * several can be tried in turn. The mark is state of Choices; the cells hold none and get it
 * passed down. Options are positions in WALLPAPERS, which gives both the order of the grid and the
 * names.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { ScrollView } from "@/components/lists";
import { Modal } from "@/components/Modal";
import { TopBar } from "@/components/TopBar";
import { useLargeText } from "@/components/useLargeText";
import { useWindowAnimation } from "@/components/useWindowAnimation";
import { type ThemePalette, useTheme } from "@/theme";
import { ChatWallpaper, saveWallpaper, WALLPAPERS, wallpaperBg } from "./Wallpaper";

interface WallpaperPickerProps {
  visible: boolean;
  /**
   * Under this id the choice is stored.
   */
  contactOrvelId: string;
  /** The option that the contact has. */
  current: number;
  onClose: () => void;
  /**
   * Called at each press, without waiting for the choice to be stored.
   */
  onSelect: (option: number) => void;
}

/** All wallpapers, one of which is behind the chat with a contact. */
export function WallpaperPicker({ visible, ...rest }: WallpaperPickerProps) {
  const animationType = useWindowAnimation("slide", visible);
  return (
    <Modal
      visible={visible}
      animationType={animationType}
      statusBarTranslucent
      navigationBarTranslucent
      onRequestClose={rest.onClose}
    >
      <Choices {...rest} />
    </Modal>
  );
}

function Choices(props: Omit<WallpaperPickerProps, "visible">) {
  const { contactOrvelId, current, onClose, onSelect } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { top, bottom } = useSafeAreaInsets();
  // Read only when this is mounted; after that the presses decide, and a later change of current
  // doesn't move the mark.
  const [selected, setSelected] = useState(current);
  const select = (option: number) => {
    setSelected(option);
    // Not awaited, and a failure is swallowed: the choice then holds on the screen, while the next
    // load reads what was stored before.
    saveWallpaper(contactOrvelId, option).catch(() => {});
    onSelect(option);
  };
  return (
    <View style={[styles.page, { paddingTop: top, backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("wallpaper.title")}
        left={
          <IconButton
            t={t}
            icon="ChevronLeft"
            label={translate("wallpaper.close")}
            onPress={onClose}
          />
        }
      />
      <ScrollView contentContainerStyle={[styles.grid, { paddingBottom: bottom + 16 }]}>
        {WALLPAPERS.map((key, option) => (
          <WallpaperPreviewCell
            key={key}
            t={t}
            option={option}
            isSelected={option === selected}
            onPress={() => select(option)}
          />
        ))}
      </ScrollView>
    </View>
  );
}

interface WallpaperPreviewCellProps {
  t: ThemePalette;
  /**
   * Position in WALLPAPERS; it decides the name, the colour under the tile and the drawing.
   */
  option: number;
  isSelected: boolean;
  onPress: () => void;
}

/**
 * The border is a layer of its own over the drawing, so its change from 1 to 2.5 on selection
 * shifts nothing inside the tile. The tile itself is no text for a screen reader: the label with
 * the name and the checked state are on the whole cell.
 */
function WallpaperPreviewCell({ t, option, isSelected, onPress }: WallpaperPreviewCellProps) {
  const { t: translate } = useTranslation();
  const isLarge = useLargeText();
  // The grid passes only positions that exist; the fallback covers an index outside the list, for
  // which the lookup gives undefined.
  const name = translate(WALLPAPERS[option] ?? WALLPAPERS[0]);
  return (
    <Pressable
      role="radio"
      aria-label={translate("wallpaper.option", { name })}
      aria-checked={isSelected}
      onPress={onPress}
      style={({ pressed }) => [styles.cell, isLarge && styles.wide, pressed && styles.pressed]}
    >
      <View
        style={[
          styles.tile,
          { backgroundColor: wallpaperBg(option) ?? t.bg, borderRadius: t.radius },
        ]}
      >
        {option === 0 ? (
          <AppText t={t} kind="label">
            {translate("wallpaper.noneTile")}
          </AppText>
        ) : (
          <ChatWallpaper option={option} />
        )}
        <View
          style={[
            StyleSheet.absoluteFill,
            { borderRadius: t.radius, borderColor: isSelected ? t.accent : t.borderStrong },
            isSelected ? styles.thick : styles.thin,
          ]}
        />
        {isSelected ? (
          <View style={[styles.badge, { backgroundColor: t.accent }]}>
            <Icon name="Check" size={14} strokeWidth={3} color={t.accentInk} />
          </View>
        ) : null}
      </View>
      <AppText
        t={t}
        kind="secondary"
        color={isSelected ? t.accent : t.textDim}
        numberOfLines={1}
        style={styles.name}
      >
        {name}
      </AppText>
    </Pressable>
  );
}

/**
 * Three cells of 33.33% stay just under a full row, so the third doesn't wrap; with large text two
 * of 50% fill it. The grid's padding of 10 and the cell's 6 put the outer tiles 16 from the edge,
 * with 12 between neighbours.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  grid: {
    flexDirection: "row",
    flexWrap: "wrap",
    rowGap: 14,
    paddingHorizontal: 10,
    paddingTop: 16,
  },
  cell: { width: "33.33%", gap: 6, paddingHorizontal: 6 },
  wide: { width: "50%" }, // or names would be cut
  pressed: { opacity: 0.8 },
  tile: { aspectRatio: 0.7, alignItems: "center", justifyContent: "center", overflow: "hidden" },
  thick: { borderWidth: 2.5 },
  thin: { borderWidth: 1 },
  badge: {
    position: "absolute",
    top: 8,
    right: 8,
    width: 22,
    height: 22,
    borderRadius: 11,
    alignItems: "center",
    justifyContent: "center",
  },
  name: { textAlign: "center" },
});
