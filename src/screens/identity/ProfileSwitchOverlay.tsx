/*
 * Opens a small sheet of profiles above the tab bar and switches to the one that is tapped. While
 * target is null the modal shows the sheet over a backdrop; a choice sets target, and a splash
 * takes the place of both. The overlay closes once the switch is done and the splash has been up
 * for its minimum time. If the switch fails, the sheet comes back together with an alert.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { Modal } from "@/components/Modal";
import type { ProfileSwitchOverlayProps } from "@/components/profileSwitcher";
import { alertAfterWait } from "@/components/themedAlert";
import { useWindowAnimation } from "@/components/useWindowAnimation";
import { reasonOf } from "@/i18n/reasonOf";
import { pause } from "@/platform/time/pause";
import { type ProfileEntry, useProfiles } from "@/store/profiles";
import { useTheme } from "@/theme";
import { nameOf, useSeed } from "./switching/looks";
import { SwitchSplash } from "./switching/SwitchSplash";

/** So long that the change is seen, however fast it was. */
const MIN_SPLASH_MS = 850;
/**
 * Added to the lower safe-area inset as the frame's bottom padding: with an inset of 34 the sheet
 * ends 108 above the screen's edge.
 */
const ABOVE_TAB_BAR = 74;

/** Over the tab bar: to another profile in two taps. */
export function ProfileSwitchOverlay(props: ProfileSwitchOverlayProps) {
  const { visible, onClose, onCreateProfile } = props;
  const { t: translate } = useTranslation();
  const animationType = useWindowAnimation("fade", visible);
  // Both the profile on the splash and the sign that a switch is running.
  const [target, setTarget] = useState<ProfileEntry | null>(null);
  useEffect(() => {
    // The profiles are read again at each opening, since the component can stay mounted while it
    // is hidden. On closing the effect runs too, but does nothing.
    if (visible) void useProfiles.getState().hydrate();
  }, [visible]);

  const choose = async (profile: ProfileEntry) => {
    // Read at the moment of the tap, so the comparison uses the slot that is active now and not
    // the one from the last render.
    const { activeSlotId, switchProfile } = useProfiles.getState();
    // While a switch is running, further choices are dropped.
    if (target) return;
    // The profile is already open, so the overlay just closes, without a splash.
    if (profile.slotId === activeSlotId) return onClose();
    setTarget(profile);
    const tell = alertAfterWait();
    const start = Date.now();
    try {
      await switchProfile(profile.slotId);
    } catch (error) {
      // Brings the sheet back. The return below skips the pause and onClose, so another profile
      // can be tapped at once.
      setTarget(null);
      tell(translate("common.error"), reasonOf(error));
      return;
    }
    // Time already spent counts: after a switch of 300 ms another 550 ms are waited, after one of
    // 1200 ms the difference is negative and max makes it 0.
    await pause(Math.max(0, MIN_SPLASH_MS - (Date.now() - start)));
    // Needed for the next opening as well: a target left behind would show the splash again
    // instead of the sheet, and choose would ignore every tap.
    setTarget(null);
    onClose();
  };
  return (
    <Modal
      transparent
      statusBarTranslucent
      visible={visible}
      animationType={animationType}
      onRequestClose={onClose}
    >
      {target ? (
        <SwitchSplash key={target.slotId} profile={target} />
      ) : (
        <>
          <Pressable
            aria-label={translate("common.cancel")}
            onPress={onClose}
            style={styles.backdrop}
          />
          <Sheet
            onChoose={(profile) => void choose(profile)}
            onCreate={() => {
              // The overlay goes first, so that it does not lie over what onCreateProfile opens.
              onClose();
              onCreateProfile();
            }}
          />
        </>
      )}
    </Modal>
  );
}

interface SheetProps {
  onChoose: (profile: ProfileEntry) => void;
  onCreate: () => void;
}

/**
 * The frame fills the modal, but with pointerEvents "box-none" it takes no touches itself, so a
 * tap beside the sheet reaches the backdrop behind it and closes the overlay. Its top padding
 * keeps a long list clear of the status bar.
 */
function Sheet({ onChoose, onCreate }: SheetProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { top, bottom } = useSafeAreaInsets();
  const profiles = useProfiles((s) => s.profiles);
  const newProfile = translate("profileSwitch.newProfile");
  return (
    <View style={[styles.frame, { paddingTop: top + 12, paddingBottom: ABOVE_TAB_BAR + bottom }]}>
      <View
        style={[
          styles.sheet,
          { backgroundColor: t.surface, borderColor: t.borderStrong, borderRadius: t.radius },
        ]}
      >
        <AppText t={t} kind="label" role="heading" style={styles.title}>
          {translate("profileSwitch.title")}
        </AppText>
        <ScrollView alwaysBounceVertical={false} style={styles.list}>
          {profiles.map((profile) => (
            <ProfileRow key={profile.slotId} profile={profile} onPress={() => onChoose(profile)} />
          ))}
        </ScrollView>
        <View style={[styles.divider, { backgroundColor: t.border }]} />
        <Pressable
          role="button"
          aria-label={newProfile}
          onPress={onCreate}
          style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface3 }]}
        >
          <View style={[styles.plus, { backgroundColor: t.surface2 }]}>
            <Icon name="Plus" size={18} color={t.accent} />
          </View>
          <AppText t={t}>{newProfile}</AppText>
        </Pressable>
      </View>
    </View>
  );
}

function ProfileRow({ profile, onPress }: { profile: ProfileEntry; onPress: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { displayName, orvelId, avatarColor, isActive } = profile;
  // Serves the spoken label and the avatar, with the ID in place of an empty name. The visible
  // text comes from nameOf.
  const name = displayName || orvelId;
  // The active row is tinted with the accent at alpha 14 (hex, 20 of 255, about 8 %). It keeps
  // this tint when pressed, as the pressed colour is given only to the other rows.
  return (
    <Pressable
      role="button"
      aria-label={translate("profileSwitch.switchTo", { name })}
      aria-current={isActive}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        isActive && { backgroundColor: `${t.accent}14` },
        pressed && !isActive && { backgroundColor: t.surface3 },
      ]}
    >
      <Avatar t={t} size={30} name={name} color={avatarColor} seed={useSeed(profile)} />
      <View style={styles.texts}>
        <AppText t={t} numberOfLines={1}>
          {nameOf(profile)}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim} numberOfLines={1} style={styles.id}>
          {orvelId}
        </AppText>
      </View>
      {isActive ? <Icon name="Check" size={18} color={t.accent} /> : null}
    </Pressable>
  );
}

/**
 * Without growing but able to shrink, the list makes the sheet only as tall as its profiles need.
 * Once the sheet reaches its maximum height the list scrolls, while the title and the row for a
 * new profile stay in view.
 */
const styles = StyleSheet.create({
  backdrop: { position: "absolute", inset: 0, backgroundColor: "rgba(0,0,0,0.42)" },
  frame: {
    flex: 1,
    alignSelf: "center",
    alignItems: "flex-end",
    justifyContent: "flex-end",
    width: "100%",
    maxWidth: 480,
    paddingRight: 12,
    pointerEvents: "box-none",
  },
  sheet: { width: 244, maxHeight: "100%", paddingVertical: 8, borderWidth: 1, overflow: "hidden" },
  title: { paddingHorizontal: 14, paddingVertical: 6 },
  list: { flexGrow: 0, flexShrink: 1 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: 52,
    paddingHorizontal: 14,
  },
  texts: { flex: 1 },
  id: { fontSize: 11, lineHeight: 15 },
  divider: { height: 1, marginVertical: 4 },
  plus: { width: 30, height: 30, borderRadius: 15, alignItems: "center", justifyContent: "center" },
});
