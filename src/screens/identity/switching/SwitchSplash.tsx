/*
 * Shows a profile's picture, name and id on a nearly opaque ground while another part of the app
 * does the switching. Two shared values start on mount and drive the animated styles: the fade
 * reaches picture and texts, the growth the picture alone. Nothing here ends the splash; it stays
 * for as long as its parent draws it.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withSpring,
  withTiming,
} from "react-native-reanimated";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import type { ProfileEntry } from "@/store/profiles";
import { useTheme } from "@/theme";
import { nameOf } from "./looks";

const FADE = { duration: 180, easing: Easing.out(Easing.quad) };
/** As much as friction 6 and tension 90 give. */
const SPRING = { mass: 1, stiffness: 419, damping: 22 };

/** Over the whole screen while the app changes to that profile. */
export function SwitchSplash({ profile }: { profile: ProfileEntry }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { displayName, orvelId, avatarColor } = profile;
  const fade = useSharedValue(0);
  const scale = useSharedValue(0.5);
  useEffect(() => {
    fade.value = withTiming(1, FADE);
    // Damping 22 is well under the critical 2·√(419·1) ≈ 40.9, so the picture grows a little past
    // its full size before it comes to rest.
    scale.value = withSpring(1, SPRING);
  }, [fade, scale]);
  const faded = useAnimatedStyle(() => ({ opacity: fade.value }), [fade]);
  const grown = useAnimatedStyle(() => ({ transform: [{ scale: scale.value }] }), [scale]);
  // The two digits after t.bg are its opacity (dc is 220 of 255, about 86 %), which needs t.bg to
  // be a six-digit hex colour.
  return (
    <View role="status" style={[styles.all, { backgroundColor: `${t.bg}dc` }]}>
      <Animated.View style={[faded, grown]}>
        <Avatar t={t} size={96} name={displayName || orvelId} color={avatarColor} seed={orvelId} />
      </Animated.View>
      <Animated.View style={[styles.texts, faded]}>
        <AppText t={t} kind="title" numberOfLines={1}>
          {nameOf(profile)}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim}>
          {orvelId}
        </AppText>
        <AppText t={t} kind="label" color={t.accent}>
          {translate("profileSwitch.activeLabel")}
        </AppText>
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1, alignItems: "center", justifyContent: "center", gap: 18, padding: 24 },
  texts: { alignItems: "center", gap: 6 },
});
