/*
 * Shows a slowly turning shield above three centred lines of translated text. It takes no props
 * and reports nothing back, so whatever mounts it also decides when it goes. The turn runs on a
 * shared value that is started once after mounting and read by an animated style.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from "react-native-reanimated";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { useTheme } from "@/theme";

/**
 * Linear easing keeps the speed even, so no slowing down is seen where one turn meets the next.
 */
const TURN = { duration: 1_200, easing: Easing.linear };

export function Generating() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const turn = useSharedValue(0);
  useEffect(() => {
    // -1 repeats without end. Each round starts again from 0, which looks the same as 360, so the
    // jump back can't be seen.
    turn.value = withRepeat(withTiming(360, TURN), -1);
  }, [turn]);
  const turned = useAnimatedStyle(() => ({ transform: [{ rotate: `${turn.value}deg` }] }), [turn]);
  return (
    <View style={styles.all}>
      <Animated.View style={turned}>
        <Icon name="Shield" size={64} color={t.accent} />
      </Animated.View>
      <AppText t={t} kind="title" aria-live="polite" style={styles.centred}>
        {translate("createProfile.generatingTitle")}
      </AppText>
      <AppText t={t} color={t.textDim} style={styles.centred}>
        {translate("createProfile.generatingDesc")}
      </AppText>
      <AppText t={t} kind="label" style={styles.centred}>
        {translate("createProfile.keysStay")}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  all: { flexGrow: 1, alignItems: "center", justifyContent: "center", gap: 18, padding: 16 },
  centred: { textAlign: "center" },
});
