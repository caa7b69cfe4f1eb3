/*
 * Fills the chats tab while there are no chats: the children on top, an emblem with pulsing rings
 * and a few words in the middle, and the button for the first contact at the foot. The window's
 * height, and whether the question about notifications is shown, decide if emblem and words find
 * room. The button stands outside the scroll view, so it stays in sight however tall the rest
 * becomes. The rings share one animation and differ only in their delay.
 */
import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, useWindowDimensions, View } from "react-native";
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withDelay,
  withRepeat,
  withTiming,
} from "react-native-reanimated";
import { AppText } from "@/components/AppText";
import { ScrollView } from "@/components/lists";
import { OrvelMark } from "@/components/OrvelMark";
import { PrimaryButton } from "@/components/PrimaryButton";
import type { ThemePalette } from "@/theme";
import { useQuestion } from "./list/NotifPreviewPrompt";
import { useRestored } from "./list/RestoredNotice";

/**
 * Also the keys of the rings, so no two may be equal.
 */
const RING_DELAYS_MS = [0, 400, 800];
/**
 * One growth of a ring. The delays are shorter than this, so the three rings overlap.
 */
const RING_MS = 2_400;
/** Of a window. Lower ones would cut off the words under the emblem. */
const ROOMY_HEIGHT = 700;
/** The same below the question about notifications. */
const ROOMY_HEIGHT_BELOW_QUESTION = 880;
/** There the words themselves would be cut off in a lower one. */
const WORDS_HEIGHT_BELOW_QUESTION = 780;

interface EmptyHeroProps {
  t: ThemePalette;
  onAdd: () => void;
  /** Stands above, and scrolls with it. */
  children: ReactNode;
}

/** The chats tab before there is anybody to talk to. */
export function EmptyHero({ t, onAdd, children }: EmptyHeroProps) {
  const { t: translate } = useTranslation();
  // The words are left out when useRestored gives anything but null.
  const isFirst = useRestored() === null;
  const isAsked = useQuestion((s) => s.isShown);
  const { height } = useWindowDimensions();
  // The emblem goes first when height is short. With the question shown, a window of 900 has both,
  // one of 800 only the words (below 880, but not below 780), and one of 750 neither. Without the
  // question the words don't depend on the height, and the emblem needs 700.
  const hasEmblem = height >= (isAsked ? ROOMY_HEIGHT_BELOW_QUESTION : ROOMY_HEIGHT);
  const hasWords = isFirst && (!isAsked || height >= WORDS_HEIGHT_BELOW_QUESTION);
  return (
    <View style={styles.all}>
      <ScrollView
        style={styles.all}
        contentContainerStyle={styles.page}
        alwaysBounceVertical={false}
      >
        {children}
        <View style={styles.hero}>
          {hasEmblem ? <Emblem t={t} /> : null}
          {hasWords ? (
            <>
              <AppText t={t} kind="title" style={styles.centred}>
                {translate("home.emptyPersonalTitle")}
              </AppText>
              <AppText t={t} color={t.textDim} style={styles.centred}>
                {translate("home.emptyPersonalDesc")}
              </AppText>
            </>
          ) : null}
        </View>
      </ScrollView>
      <View style={styles.next}>
        <PrimaryButton t={t} label={translate("home.addFirstContact")} onPress={onAdd} />
        <AppText t={t} kind="label" color={t.textFaint}>
          {translate("home.waysToAdd")}
        </AppText>
      </View>
    </View>
  );
}

/**
 * The plate comes after the rings so that it is drawn over them. The rings are positioned
 * absolutely and take no room, which leaves the plate centred in the box.
 */
function Emblem({ t }: { t: ThemePalette }) {
  return (
    <View style={styles.emblem}>
      {RING_DELAYS_MS.map((delayMs) => (
        <Ring key={delayMs} t={t} delayMs={delayMs} />
      ))}
      <View style={[styles.plate, { backgroundColor: t.surface, borderColor: t.border }]}>
        <OrvelMark t={t} size={36} mono />
      </View>
    </View>
  );
}

/**
 * One ring that grows and fades. As progress goes from 0 to 1, opacity falls from 0.6 to 0 and
 * scale rises from 0.5 to 1.3; halfway they are 0.3 and 0.9. At the start the ring is 112 × 0.5 =
 * 56 wide, less than the plate's 68, so it waits behind the plate until its delay is over.
 */
function Ring({ t, delayMs }: { t: ThemePalette; delayMs: number }) {
  const progress = useSharedValue(0);
  useEffect(() => {
    const grow = withTiming(1, { duration: RING_MS, easing: Easing.out(Easing.cubic) });
    // The delay is outside the repetition and so counts once: the rings keep their distance of 400
    // ms in each round. -1 repeats without end, and each round starts again from 0, when the ring
    // has faded out.
    progress.value = withDelay(delayMs, withRepeat(grow, -1));
  }, [progress, delayMs]);
  const look = useAnimatedStyle(
    () => ({
      opacity: 0.6 * (1 - progress.value),
      transform: [{ scale: 0.5 + 0.8 * progress.value }],
    }),
    [progress],
  );
  return <Animated.View style={[styles.ring, { borderColor: t.accent }, look]} />;
}

/**
 * Width and height of the box and of each ring before scaling; half of it as radius makes the ring
 * a circle.
 */
const EMBLEM = 112;
const PLATE = 68;

const styles = StyleSheet.create({
  all: { flex: 1 },
  page: { flexGrow: 1 },
  next: { alignItems: "center", gap: 8, paddingHorizontal: 32, paddingVertical: 12 },
  hero: {
    flexGrow: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 12,
    paddingHorizontal: 32,
    paddingVertical: 14,
  },
  emblem: { width: EMBLEM, height: EMBLEM, alignItems: "center", justifyContent: "center" },
  ring: {
    position: "absolute",
    width: EMBLEM,
    height: EMBLEM,
    borderRadius: EMBLEM / 2,
    borderWidth: 1.5,
  },
  plate: {
    width: PLATE,
    height: PLATE,
    borderRadius: PLATE / 2,
    borderWidth: 1,
    alignItems: "center",
    justifyContent: "center",
  },
  centred: { textAlign: "center" },
});
