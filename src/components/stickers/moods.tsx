/*
 * Draws the stickers for moods, mostly as words that move: a heart, "brb.", "shhh", a pair of eyes
 * and "lol". A component lays out its words and shapes in a `Frame` and hands constant motions to
 * `Moving`, which reads them off the frame's clock. Where a motion has two properties, their loops
 * are equally long, so they repeat together. Stickers without `stillAtMs` stand still at their
 * first moment, so their loops start with a look that can be shown alone.
 */
import { StyleSheet, View } from "react-native";
import { hold, jump, loop, to } from "./loop";
import {
  Caption,
  COLORS,
  Frame,
  type Motion,
  Moving,
  STICKER_SIZE,
  type StickerProps,
  Word,
} from "./parts";

/**
 * Two beats and a rest: 1.18 at 196 ms, a weaker 1.14 at 588, and stillness from 784 to 1400.
 */
const BEAT: Motion = {
  scale: loop(1, to(1.18, 196), to(1, 196), to(1.14, 196), to(1, 196), hold(616)),
};

/** A heart of two letters beats. */
export function StickerHeart({ size = STICKER_SIZE }: StickerProps) {
  // `Word` puts the given style last, so the heart's upright monospace replaces the slanted
  // default. Its negative letter spacing draws the two characters together.
  return (
    <Frame size={size}>
      <Moving motion={BEAT}>
        <Word text="<3" style={styles.heart} />
      </Moving>
      <Caption text="CIPHERHEART" fontSize={8} letterSpacing={2} color={COLORS.dim} />
    </Frame>
  );
}

/**
 * On for 450 ms and off for 450, without a fade: a jump takes no time, so no value between 1 and 0
 * is ever shown. It starts visible, which is also the still picture.
 */
const CURSOR: Motion = { opacity: loop(1, hold(450), jump(0), hold(450), jump(1)) };

/** "brb." over a line with a blinking cursor. */
export function StickerBRB({ size = STICKER_SIZE }: StickerProps) {
  // The caption isn't pinned, as the cursor has to follow it in the row. In a frame of 80 its 11
  // characters have about 7.3 units each, so the size stays 11 and the spacing shrinks from 1 to
  // about 0.67.
  return (
    <Frame size={size}>
      <View style={styles.away}>
        <Word text="brb." style={styles.brb} />
        <View style={styles.prompt}>
          <Caption text="> back soon" fontSize={11} letterSpacing={1} pinned={false} />
          <Moving motion={CURSOR} style={styles.cursor} />
        </View>
      </View>
    </Frame>
  );
}

/**
 * Drops by 14 in 440 ms, stays until 1760, then sinks by 2 while it fades. The leap back to -14
 * happens at opacity 0, so it isn't seen.
 */
const HUSH: Motion = {
  y: loop(-14, jump(-14), to(0, 440, "out"), hold(1320), to(2, 440), jump(-14)),
  opacity: loop(0, jump(0), to(1, 440, "out"), hold(1320), to(0, 440)),
};
/**
 * The last letter has landed at 540 + 440 = 980 ms, and the first starts to leave at 1760, so in
 * between the word can be read whole. The delays are also the keys, as "h" comes three times: they
 * have to differ.
 */
const HUSH_LETTERS = [
  { char: "s", delay: 0 },
  { char: "h", delay: 180 },
  { char: "h", delay: 360 },
  { char: "h", delay: 540 },
];

/** The letters of "shhh" drop in one after another. */
export function StickerShhh({ size = STICKER_SIZE }: StickerProps) {
  // At 1200 ms the letters are 1200, 1020, 840 and 660 ms into their rounds, all of them landed
  // and opaque.
  return (
    <Frame size={size} stillAtMs={1_200}>
      <View style={styles.letters}>
        {HUSH_LETTERS.map((letter) => (
          <ShhhLetter key={letter.delay} {...letter} />
        ))}
      </View>
      <Caption text="QUIET · CHANNEL" fontSize={8} letterSpacing={2} color={COLORS.dim} />
    </Frame>
  );
}

/**
 * Before its delay is over a letter has the first values of the loop, with opacity 0, so it is
 * hidden but already takes its place in the row.
 */
function ShhhLetter({ char, delay }: { char: string; delay: number }) {
  return (
    <Moving motion={HUSH} delayMs={delay}>
      <Word text={char} style={styles.letter} />
    </Moving>
  );
}

/**
 * Offsets in layout units, which don't grow with the sticker. Both eyes use it without a delay, so
 * they look the same way.
 */
const GLANCE: Motion = { x: loop(-5, to(6, 400), to(-4, 400), to(8, 400), to(-6, 400)) };

/** Two eyes glance sideways. */
export function StickerParanoid({ size = STICKER_SIZE }: StickerProps) {
  // About 11.4 in a frame of 80; from 98 on it stays 14.
  const fontSize = Math.min(14, size / 7); // as wide as a small frame
  return (
    <Frame size={size}>
      <View style={styles.paranoid}>
        <View style={styles.eyes}>
          <Eye width={0.22 * size} />
          <Eye width={0.22 * size} />
        </View>
        <Word text="paranoid? good." style={[styles.good, { fontSize }]} />
      </View>
    </Frame>
  );
}

/**
 * Sizes follow from the width: in a frame of 80 the eye is 17.6 wide and the pupil about 7. An
 * offset of 8 takes the pupil past the rim, where the eye's `overflow: "hidden"` cuts it off.
 */
function Eye({ width }: { width: number }) {
  const pupil = { width: 0.4 * width, height: 0.4 * width, borderRadius: 0.2 * width };
  return (
    <View style={[styles.eye, { width, height: width, borderRadius: width / 2 }]}>
      <Moving motion={GLANCE} style={[styles.pupil, pupil]} />
    </View>
  );
}

/**
 * Both loops take 600 ms, so the word is largest at 300 ms, just when it leans furthest to the
 * other side.
 */
const LAUGH: Motion = {
  scale: loop(1, to(1.08, 300), to(1, 300)),
  rotate: loop(-3, to(3, 300), to(-3, 300)),
};

/** The word "lol" rocks and swells. */
export function StickerLOL({ size = STICKER_SIZE }: StickerProps) {
  // The caption has 17 characters. In a frame of 80 that leaves about 4.7 units for each, so its
  // letters shrink from 8 to about 7.8 and lose their spacing.
  return (
    <Frame size={size}>
      <Moving motion={LAUGH}>
        <Word text="lol" style={styles.lol} />
      </Moving>
      <Caption text="UNENCRYPTED LAUGH" fontSize={8} letterSpacing={2} color={COLORS.dim} />
    </Frame>
  );
}

/**
 * Font sizes here are fixed, so a smaller frame doesn't shrink these words; "paranoid? good." gets
 * its size in the component instead.
 */
const styles = StyleSheet.create({
  heart: {
    fontFamily: "monospace",
    fontStyle: "normal",
    fontSize: 40,
    fontWeight: "700",
    letterSpacing: -2,
    color: COLORS.accent,
  },
  away: { alignItems: "center", gap: 6 },
  brb: { fontSize: 32, lineHeight: 32, color: COLORS.light },
  prompt: { flexDirection: "row", alignItems: "center", gap: 3 },
  cursor: { width: 8, height: 15, backgroundColor: COLORS.accent },
  letters: { flexDirection: "row", alignItems: "flex-end" },
  letter: { fontSize: 44, lineHeight: 44, fontWeight: "500", color: COLORS.accent },
  paranoid: { alignItems: "center", gap: 10 },
  eyes: { flexDirection: "row", gap: 12 },
  eye: {
    alignItems: "center",
    justifyContent: "center",
    overflow: "hidden",
    borderWidth: 2.5,
    borderColor: COLORS.accent,
  },
  pupil: { backgroundColor: COLORS.accent },
  good: { letterSpacing: -0.3, color: COLORS.light },
  lol: { fontSize: 44, lineHeight: 44, fontWeight: "600", color: COLORS.accent },
});
