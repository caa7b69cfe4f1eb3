/*
 * Lets the user choose the app's launcher icon from two grids, one of its own variants and one of
 * disguises. A choice goes to launcherIcon first and is marked as selected once that has
 * succeeded, so a failed change leaves the former mark in place. One busy flag covers both grids
 * and keeps a second change from starting while the first is under way. The components below the
 * screen draw what they are handed and leave the choice to it.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
// biome-ignore lint/style/noRestrictedImports: these pictures are the app's own
import { Image, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { themedAlert } from "@/components/themedAlert";
import { useLargeText } from "@/components/useLargeText";
import { useMounted } from "@/components/useMounted";
import { withdrawNotifications } from "@/notifications/push";
import { launcherIcon } from "@/platform/launcherIcon";
import { syncCallWakeLabels } from "@/runtime/services";
import { useTheme } from "@/theme";
import {
  ALL_VARIANTS,
  type IconVariant,
  variantFromNativeName,
  variantLabelKey,
} from "./appIcon/variants";
import { SettingsPage } from "./SettingsPage";

/**
 * Reads the icon in use. If the platform or the lookup of its name throws, the default counts as
 * chosen, and the screen still opens.
 */
function shownVariant(): IconVariant["id"] {
  try {
    return variantFromNativeName(launcherIcon.current());
  } catch {
    return "default";
  }
}

/** The app's icon on the home screen. One of another app hides what this one is. */
export function AppIconScreen({ onBack }: { onBack: () => void }) {
  const { t: translate } = useTranslation();
  // Handed over uncalled, so that React asks the platform for the initial state and not again with
  // each drawing.
  const [selected, setSelected] = useState(shownVariant);
  const [isBusy, setBusy] = useState(false);
  const isMounted = useMounted();

  const choose = async ({ id, native, group, preview }: IconVariant) => {
    // The tile in use is left alone too, which spares the platform a change to the same icon.
    if (isBusy || id === selected) return;
    setBusy(true);
    try {
      // A variant whose native name is null passes even where other icons aren't supported. For
      // the rest the throw leads to the same alert as a failed change.
      if (native !== null && !launcherIcon.isSupported()) throw new Error("no other icons here");
      const title = group === "brand" ? "Corvane" : translate(variantLabelKey(id));
      await launcherIcon.set(native, { title, picture: preview });
      // The user may have left the screen during the wait, so the state is set only while it is
      // still mounted.
      if (isMounted.current) setSelected(id);
      // Neither awaited nor reported: the icon has changed by now, and a failure here must not
      // raise the alert that says it hasn't.
      void syncCallWakeLabels().catch(() => {});
      // Comes after the change, so a disguise that couldn't be set leaves the notifications as
      // they are.
      if (group === "disguise") void withdrawNotifications();
    } catch {
      themedAlert(translate("common.error"), translate("appIcon.changeError"));
    }
    // Stands after the try and catch, so the tiles can be pressed again after a failure as well.
    if (isMounted.current) setBusy(false);
  };

  // Both grids compare with the same selected id, so a choice in one takes the mark from the
  // other.
  const grid = (group: IconVariant["group"]) => (
    <View role="radiogroup" style={styles.grid}>
      {ALL_VARIANTS.filter((variant) => variant.group === group).map((variant) => (
        <IconTile
          key={variant.id}
          variant={variant}
          isSelected={variant.id === selected}
          disabled={isBusy}
          onPress={() => void choose(variant)}
        />
      ))}
    </View>
  );
  return (
    <SettingsPage title={translate("appIcon.title")} onBack={onBack}>
      <SectionLabel text={translate("appIcon.variantsSection")} />
      {grid("brand")}
      <SectionLabel text={translate("appIcon.disguiseSection")} />
      {grid("disguise")}
      <Note icon="Eye" text={translate("appIcon.disguiseNoteAndroid")} />
      <Note icon="Info" text={translate("appIcon.afterChange")} />
      <Note icon="Lock" text={translate("appIcon.requiresNative")} />
    </SettingsPage>
  );
}

interface IconTileProps {
  variant: IconVariant;
  isSelected: boolean;
  disabled: boolean;
  onPress: () => void;
}

/**
 * With large text a tile takes half the row instead of a third, which leaves its one-line label
 * more room. While a change runs all tiles are disabled and dimmed, not just the pressed one.
 */
function IconTile({ variant, isSelected, disabled, onPress }: IconTileProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isLarge = useLargeText();
  const label = translate(variantLabelKey(variant.id));
  // A string has to be wrapped as a uri for Image; anything else is passed on as it is.
  const { preview } = variant;
  return (
    <Pressable
      role="radio"
      aria-label={label}
      aria-checked={isSelected}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.tile,
        isLarge && styles.wideTile,
        (pressed || disabled) && styles.dimmed,
      ]}
    >
      <View
        style={[
          styles.frame,
          isSelected ? [styles.selected, { borderColor: t.accent }] : { borderColor: t.border },
        ]}
      >
        <Image
          source={typeof preview === "string" ? { uri: preview } : preview}
          style={styles.picture}
        />
        {isSelected ? (
          <View style={[styles.badge, { backgroundColor: t.accent, borderColor: t.bg }]}>
            <Icon name="Check" size={14} color={t.accentInk} />
          </View>
        ) : null}
      </View>
      <AppText t={t} kind="secondary" numberOfLines={1} color={isSelected ? t.text : t.textDim}>
        {label}
      </AppText>
    </Pressable>
  );
}

function SectionLabel({ text }: { text: string }) {
  const { t } = useTheme();
  return (
    <AppText t={t} kind="label" role="heading" aria-level={2} style={styles.label}>
      {text}
    </AppText>
  );
}

function Note({ icon, text }: { icon: IconName; text: string }) {
  const { t } = useTheme();
  return (
    <View style={[styles.note, { borderColor: t.border, borderRadius: t.radius }]}>
      <Icon name={icon} size={18} color={t.textDim} />
      <AppText t={t} kind="mono" color={t.textDim} style={styles.noteText}>
        {text}
      </AppText>
    </View>
  );
}

const PICTURE_SIZE = 72;
/**
 * Space on each side of the picture, so the frame is 72 + 2 * 4 = 80 wide. Borders are drawn
 * inside that size: the selected one grows from 1 to 3 without moving anything and still leaves 1
 * free.
 */
const FRAME = 4;

/**
 * Three tiles of 33.33% stay just below the full width; rounded up, the third would wrap. The
 * badge hangs 8 over the frame's corner, and its border in the page's colour sets it off from the
 * picture.
 */
const styles = StyleSheet.create({
  label: { marginHorizontal: 20, marginTop: 16, marginBottom: 8 },
  grid: { flexDirection: "row", flexWrap: "wrap", paddingHorizontal: 12 },
  tile: { width: "33.33%", alignItems: "center", gap: 6, paddingVertical: 10 },
  wideTile: { width: "50%" },
  dimmed: { opacity: 0.6 },
  frame: {
    width: PICTURE_SIZE + 2 * FRAME,
    height: PICTURE_SIZE + 2 * FRAME,
    borderRadius: 22,
    borderWidth: 1,
    alignItems: "center",
    justifyContent: "center",
  },
  selected: { borderWidth: 3 },
  picture: { width: PICTURE_SIZE, height: PICTURE_SIZE, borderRadius: 18 },
  badge: {
    position: "absolute",
    right: -8,
    bottom: -8,
    width: 26,
    height: 26,
    borderRadius: 13,
    borderWidth: 2,
    alignItems: "center",
    justifyContent: "center",
  },
  note: {
    flexDirection: "row",
    gap: 12,
    marginHorizontal: 16,
    marginTop: 16,
    padding: 14,
    borderWidth: 1,
  },
  noteText: { flex: 1, fontSize: 12, lineHeight: 18 },
});
