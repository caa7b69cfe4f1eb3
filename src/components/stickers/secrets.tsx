/*
 * Draws the stickers about secrecy: an envelope, a burning word, a padlock, an eye, two keys and a
 * tape. They are built from plain views with borders and round corners, moved by constant loops
 * that `Moving` reads off the clock of the surrounding `Frame`. Some sizes are shares of `size`
 * and are worked out in the components; the fixed ones stand in the styles. What is drawn later
 * lies on top, so the order of the children matters where they overlap.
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
 * Hidden for 540 ms, then it falls by 40 until 820, bounces up by 4 and rests from 1020. It is
 * opaque at 740, before it lands. Both loops add up to 3020 ms, as `FLAP` does; a change to one
 * has to be made in all three.
 */
const SEAL: Motion = {
  y: loop(-40, jump(-40), hold(540), to(0, 280, "out"), to(-4, 100), to(0, 100), hold(2000)),
  opacity: loop(0, jump(0), hold(540), to(1, 200), hold(2280)),
};
/**
 * The line dims slowly at first, then quickly from 600 to 960 ms, while the seal comes down on it.
 */
const FLAP: Motion = { opacity: loop(1, to(0.9, 600), to(0.2, 360), hold(2060)) };

/** A seal drops onto an envelope. */
export function StickerSealed({ size = STICKER_SIZE }: StickerProps) {
  // Named because the flap's place depends on it: in a frame of 80 the envelope is 38.4 high and
  // the line lies about 17.3 below its upper edge. At 1500 ms, the still moment, the seal rests
  // and the line is dim.
  const height = 0.48 * size;
  return (
    <Frame size={size} stillAtMs={1_500}>
      <View style={[styles.envelope, { width: 0.7 * size, height }]}>
        <Moving motion={FLAP} style={[styles.flap, { top: 0.45 * height }]} />
        <Moving motion={SEAL} style={styles.seal}>
          <Word text="V" style={styles.sealLetter} />
        </Moving>
      </View>
      <Caption text="END · TO · END" fontSize={8} letterSpacing={2.5} />
    </Frame>
  );
}

/**
 * Whole for 1200 ms, then it fades to 0.1 and stays faint for 600. Its round of 3000 ms differs
 * from the embers' 2400, so the two line up again after 12 seconds.
 */
const BURNING: Motion = { opacity: loop(1, hold(1200), to(0.1, 1200), hold(600), jump(1)) };
/**
 * An ember rises by 60, fast at first, and is brightest after 480 ms. It ends at opacity 0, so its
 * return to the bottom isn't seen.
 */
const RISING: Motion = {
  y: loop(0, jump(0), to(-60, 2400, "out")),
  opacity: loop(0, jump(0), to(1, 480), to(0, 1920, "out")),
};
/**
 * `left` is a share of the frame, `drift` a fixed distance in layout units. The delays are spread
 * over less than a round of 2400 ms, so embers are at different heights at any one time. They also
 * serve as keys and have to differ.
 */
const EMBERS = [
  { delay: 0, left: 0.32, drift: -6 },
  { delay: 400, left: 0.48, drift: 10 },
  { delay: 900, left: 0.58, drift: -2 },
  { delay: 1300, left: 0.44, drift: 14 },
  { delay: 1700, left: 0.52, drift: -8 },
];

/** The word "burn." fades while embers rise. */
export function StickerBurn({ size = STICKER_SIZE }: StickerProps) {
  // The square over the word gives the embers their measure: the frame's content can be wider than
  // the sticker, and `left` would count from its edge. At 1000 ms the word is still whole and the
  // first three embers are on their way; the other two haven't begun and are hidden.
  return (
    <Frame size={size} stillAtMs={1_000}>
      <Moving motion={BURNING}>
        <Word text="burn." style={styles.burn} />
      </Moving>
      <View style={[styles.over, { width: size, height: size }]}>
        {EMBERS.map(({ delay, left, drift }) => (
          <Ember key={delay} delay={delay} left={left * size} drift={drift} />
        ))}
      </View>
      <Caption text="EPHEMERAL · 24H" fontSize={8} letterSpacing={2.5} />
    </Frame>
  );
}

interface EmberProps {
  delay: number;
  /**
   * In layout units, already multiplied by the size, unlike in `EMBERS`.
   */
  left: number;
  drift: number;
}

/**
 * `drift` shifts the whole path sideways and isn't a motion: in a frame of 80 the first ember
 * rises straight up at 0.32 * 80 - 6 = 19.6.
 */
function Ember({ delay, left, drift }: EmberProps) {
  return <Moving motion={RISING} delayMs={delay} style={[styles.ember, { left: left + drift }]} />;
}

/**
 * Open by 10 until 450 ms, and shut at 900.
 */
const SHACKLE: Motion = { y: loop(-10, hold(450), to(0, 450, "out"), hold(2100), jump(-10)) };
/**
 * Starts at 900 ms, the moment the shackle is down. The ring has its full size at 1350 and fades
 * on until 2000. Both loops are 3000 ms long, like that of the shackle.
 */
const SNAP: Motion = {
  scale: loop(1, hold(900), to(1.8, 450, "out"), hold(1650), jump(1)),
  opacity: loop(0, hold(900), to(0.6, 200), to(0, 900, "out"), hold(1000)),
};

/** A padlock snaps shut, and a ring spreads out from it. */
export function StickerLock({ size = STICKER_SIZE }: StickerProps) {
  // The arch and the ring are measured by the width of the lock, 35.2 in a frame of 80, so they
  // keep fitting it at other sizes.
  const width = 0.44 * size;
  // The radius is half of the arch's width, which makes its top a half circle.
  const arch = {
    width: 0.6 * width,
    height: 0.5 * width,
    borderTopLeftRadius: 0.3 * width,
    borderTopRightRadius: 0.3 * width,
  };
  // At 2000 ms the ring has just faded out, so the still picture is the closed lock alone. The
  // ring comes first, to spread out from behind the lock.
  return (
    <Frame size={size} stillAtMs={2_000}>
      <Moving
        motion={SNAP}
        style={[styles.over, styles.ring, { width: width + 16, height: width + 16 }]}
      />
      <Moving motion={SHACKLE} style={[styles.shackle, arch]} />
      <View style={[styles.lock, { width, height: 0.38 * size }]}>
        <View style={styles.keyhole} />
      </View>
    </Frame>
  );
}

/**
 * Open for 2576 ms, shut in 84 and open again in 140. At 0.05 a thin line is left of the eye.
 */
const BLINK: Motion = { scaleY: loop(1, hold(2576), to(0.05, 84, "out"), to(1, 140, "out")) };

/** An eye in a circle blinks. */
export function StickerZK({ size = STICKER_SIZE }: StickerProps) {
  // All the other measures of the eye are shares of this: in a frame of 80 the circle is 44.8
  // wide, the eye about 17.9 by 9 and the pupil about 6.3.
  const circle = 0.56 * size;
  const pupil = 0.14 * circle;
  // The pupil stands inside `Moving`, so it is squeezed together with the eye. The circle around
  // it stays as it is.
  return (
    <Frame size={size}>
      <View style={[styles.watch, { width: circle, height: circle }]}>
        <Moving motion={BLINK} style={[styles.eye, { width: 0.4 * circle, height: 0.2 * circle }]}>
          <View style={[styles.pupil, { width: pupil, height: pupil }]} />
        </Moving>
      </View>
      <Caption text="ZERO · KNOWLEDGE" fontSize={7.5} letterSpacing={2.5} />
    </Frame>
  );
}

/**
 * The keys are together from 1080 to 1320 ms and back in their places at 1920. The sign of `apart`
 * tells the side: -16 starts to the left of the meeting place, 16 to the right of it.
 */
const meeting = (apart: number): Motion => ({
  x: loop(apart, jump(apart), hold(480), to(0, 600), hold(240), to(apart, 600), hold(480)),
});
const LEFT_KEY = meeting(-16);
const RIGHT_KEY = meeting(16);
/**
 * Lights up from 1056 ms, just before the keys meet at 1080, is brightest at 1176 and gone at
 * 1536. The steps add up to 2400 ms, as those of `meeting` do.
 */
const SPARK: Motion = { opacity: loop(0, hold(1056), to(1, 120), to(0, 360), hold(864)) };

/** Two keys slide together, and there is a spark where they meet. */
export function StickerKeys({ size = STICKER_SIZE }: StickerProps) {
  // The mirroring has a view of its own: the transform that `Moving` sets would replace one in its
  // style. At 1150 ms the keys touch and the spark is almost at its brightest.
  return (
    <Frame size={size} stillAtMs={1_150}>
      <View style={styles.keys}>
        <Moving motion={LEFT_KEY}>
          <Key size={size} />
        </Moving>
        <Moving motion={RIGHT_KEY}>
          <View style={styles.mirrored}>
            <Key size={size} />
          </View>
        </Moving>
        <Moving motion={SPARK} style={[styles.over, styles.spark]} />
      </View>
      <Caption text="KEY · EXCHANGED" fontSize={8} letterSpacing={2} />
    </Frame>
  );
}

/**
 * The ring keeps its size of 18 while the shaft follows the frame: 22.4 by 8 in one of 80. The
 * shaft points to the right, so the second key has to be mirrored.
 */
function Key({ size }: { size: number }) {
  return (
    <View style={styles.key}>
      <View style={styles.keyRing} />
      <View style={[styles.shaft, { width: 0.28 * size, height: 0.1 * size }]} />
    </View>
  );
}

/**
 * Linear, as an eased turn would slow down at the end of each round. 360 degrees look like 0, so
 * the start of the next one can't be seen.
 */
const TURN: Motion = { rotate: loop(0, to(360, 2000, "linear")) };

/** The reels of a tape turn. */
export function StickerOTR({ size = STICKER_SIZE }: StickerProps) {
  // The caption isn't pinned, so it stands below the reels in the column. Its 18 characters have
  // about 4.4 units each in a frame of 80, so the size drops from 8 to about 7.4 and no spacing is
  // left.
  return (
    <Frame size={size}>
      <View style={styles.tape}>
        <View style={styles.reels}>
          <Reel width={0.26 * size} />
          <Reel width={0.26 * size} />
        </View>
        <Caption text="OFF · THE · RECORD" fontSize={8} letterSpacing={2.5} pinned={false} />
      </View>
    </Frame>
  );
}

/**
 * Both reels share one motion and turn alike. The spokes make the turning visible, as a bare ring
 * would look still; the hub comes last and covers their crossing.
 */
function Reel({ width }: { width: number }) {
  const length = 0.55 * width;
  return (
    <Moving motion={TURN} style={[styles.reel, { width, height: width }]}>
      <View style={[styles.over, styles.spoke, { width: length, height: 2.5 }]} />
      <View style={[styles.over, styles.spoke, { width: 2.5, height: length }]} />
      <View style={styles.hub} />
    </Moving>
  );
}

/**
 * A radius of more than half a side gives round ends, so it suits parts whose size isn't known
 * here.
 */
const ROUND = 999;

/**
 * Negative margins join the parts: the shackle reaches 2 units into the lock, and the shaft covers
 * the ring's border, which is 3 wide.
 */
const styles = StyleSheet.create({
  /** In the middle of its parent, above what was drawn before. */
  over: { position: "absolute" },
  envelope: {
    alignItems: "center",
    justifyContent: "center",
    borderWidth: 2,
    borderRadius: 4,
    borderColor: COLORS.accent,
    backgroundColor: COLORS.envelope,
  },
  flap: { position: "absolute", left: 0, right: 0, height: 1, backgroundColor: COLORS.accent },
  seal: {
    width: 22,
    height: 22,
    borderRadius: 11,
    alignItems: "center",
    justifyContent: "center",
    backgroundColor: COLORS.accent,
  },
  sealLetter: { fontSize: 11, fontWeight: "600", color: COLORS.ink },
  burn: { fontSize: 36, fontWeight: "500", color: COLORS.light },
  ember: {
    position: "absolute",
    bottom: "40%",
    width: 3,
    height: 3,
    borderRadius: 2,
    backgroundColor: COLORS.accent,
  },
  ring: { borderWidth: 2, borderRadius: ROUND, borderColor: COLORS.accent },
  shackle: {
    marginBottom: -2,
    borderWidth: 5,
    borderBottomWidth: 0,
    borderColor: COLORS.accent,
  },
  lock: {
    alignItems: "center",
    justifyContent: "center",
    borderRadius: 8,
    backgroundColor: COLORS.accent,
  },
  keyhole: { width: 8, height: 14, borderRadius: 2, backgroundColor: COLORS.ink },
  watch: {
    alignItems: "center",
    justifyContent: "center",
    borderWidth: 4,
    borderRadius: ROUND,
    borderColor: COLORS.accent,
  },
  eye: {
    alignItems: "center",
    justifyContent: "center",
    borderRadius: ROUND,
    backgroundColor: COLORS.accent,
  },
  pupil: { borderRadius: ROUND, backgroundColor: COLORS.ink },
  keys: { flexDirection: "row", alignItems: "center", justifyContent: "center", gap: 4 },
  key: { flexDirection: "row", alignItems: "center" },
  mirrored: { transform: [{ scaleX: -1 }] },
  keyRing: {
    width: 18,
    height: 18,
    borderWidth: 3,
    borderRadius: 9,
    borderColor: COLORS.accent,
  },
  shaft: { marginLeft: -3, borderRadius: ROUND, backgroundColor: COLORS.accent },
  spark: { width: 20, height: 20, borderRadius: 10, backgroundColor: COLORS.accent },
  tape: { alignItems: "center", gap: 8 },
  reels: { flexDirection: "row", gap: 16 },
  reel: {
    alignItems: "center",
    justifyContent: "center",
    borderWidth: 2.5,
    borderRadius: ROUND,
    borderColor: COLORS.accent,
  },
  spoke: { backgroundColor: COLORS.accent },
  hub: { width: 6, height: 6, borderRadius: 3, backgroundColor: COLORS.hub },
});
