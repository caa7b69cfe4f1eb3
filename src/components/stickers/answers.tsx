/*
 * Draws the stickers that answer or tell a state: a tick, a cross, typing dots, a double tick and
 * a presence dot. The motions are constants outside the components, and `Frame` supplies the clock
 * that `Moving` and `Stroke` read them by. Loops used together in a sticker have the same length,
 * so its parts stay in step round after round. `stillAtMs` picks a telling moment for those who
 * asked for fewer animations.
 */
import { StyleSheet, View } from "react-native";
import Svg from "react-native-svg";
import { hold, jump, type Loop, loop, to } from "./loop";
import {
  Caption,
  COLORS,
  Frame,
  type Motion,
  Moving,
  STICKER_SIZE,
  type StickerProps,
  Stroke,
} from "./parts";

/**
 * The loops of the tick, the cross and the double tick add up to this. A step that is changed in
 * one of them has to be made up for in another, or the parts drift apart.
 */
const ROUND_MS = 3_000;
const DRAWING_MS = 1_200;

/** For a line of at most the length `dash`, which draws itself after a while and then stays. */
const drawing = (dash: number, afterMs: number): Loop =>
  loop(
    dash,
    jump(dash),
    hold(afterMs),
    to(0, DRAWING_MS, "out"),
    hold(ROUND_MS - afterMs - DRAWING_MS),
  );

/**
 * Drawn from 450 to 1650 ms, then held for 1350. The path is about 88 units long, so a dash of 120
 * hides it whole at first.
 */
const TICK = drawing(120, 450);
/**
 * Waits for 450 + 1200 = 1650 ms, until the tick has ended, then rises by 8 and fades in until
 * 2050.
 */
const CONFIRMED: Motion = {
  opacity: loop(0, jump(0), hold(1650), to(1, 400), hold(950)),
  y: loop(8, jump(8), hold(1650), to(0, 400, "out"), hold(950)),
};

/** A tick draws itself. */
export function StickerOK({ size = STICKER_SIZE }: StickerProps) {
  // At 2500 ms the tick is whole and the caption opaque.
  return (
    <Frame size={size} stillAtMs={2_500}>
      <Svg width={0.55 * size} height={0.55 * size} viewBox="0 0 100 100">
        <Stroke d="M22 52 44 74 80 30" width={10} dash={120} offset={TICK} />
      </Svg>
      <Moving motion={CONFIRMED} style={StyleSheet.absoluteFill}>
        <Caption text="CONFIRMED" fontSize={9} letterSpacing={2.8} />
      </Moving>
    </Frame>
  );
}

/**
 * Dashes start anew with each part of a path, so both strokes draw at once, and 100 has to cover
 * just one of them, about 79 long.
 */
const CROSS = drawing(100, 450);
/**
 * Starts well after the cross is complete at 1650 ms. The swings take 390 ms and end at 0, and
 * 2400 + 390 + 210 fills the round.
 */
const SHAKE: Motion = {
  x: loop(0, hold(2400), to(-5, 60), to(5, 90), to(-3, 90), to(3, 90), to(0, 60), hold(210)),
};

/** A cross draws itself and shakes. */
export function StickerNope({ size = STICKER_SIZE }: StickerProps) {
  // The still moment, 2000 ms, lies between the end of the drawing and the first swing. The
  // caption stands outside `Moving`, so it doesn't shake.
  return (
    <Frame size={size} stillAtMs={2_000}>
      <Moving motion={SHAKE}>
        <Svg width={0.52 * size} height={0.52 * size} viewBox="0 0 100 100">
          <Stroke
            d="M22 22 78 78M78 22 22 78"
            width={10}
            color={COLORS.alarm}
            dash={100}
            offset={CROSS}
          />
        </Svg>
      </Moving>
      <Caption text="NOPE" fontSize={10} letterSpacing={2.8} color={COLORS.alarm} />
    </Frame>
  );
}

/**
 * Negative is upwards. A round takes 1100 ms, and the dots run through it 180 ms apart; until its
 * delay is over, a dot rests at 0.
 */
const BOUNCE: Motion = { y: loop(0, to(-7, 550), to(0, 550)) };

/** Three dots bounce. */
export function StickerTyping({ size = STICKER_SIZE }: StickerProps) {
  return (
    <Frame size={size}>
      <View style={styles.dots}>
        {[0, 180, 360].map((delayMs) => (
          <Moving key={delayMs} motion={BOUNCE} delayMs={delayMs} style={styles.dot} />
        ))}
      </View>
      <Caption text="composing…" fontSize={9} letterSpacing={1.5} color={COLORS.dim} />
    </Frame>
  );
}

/**
 * Has to be at least as long as the longer of the two ticks, which is about 84 units.
 */
const READ_DASH = 90;
const READ_TICKS = [
  { d: "M10 36 30 56 60 18", offset: drawing(READ_DASH, 450) },
  { d: "M44 36 64 56 100 14", offset: drawing(READ_DASH, 750) },
];
/**
 * The second tick ends at 750 + 1200 = 1950 ms, while the light is already growing; it is full
 * from 2250 ms, before the still moment at 2600.
 */
const LIGHTING_UP: Motion = {
  opacity: loop(0.3, hold(1800), to(1, 450, "out"), hold(750), jump(0.3)),
};

/** A double tick draws itself and lights up. */
export function StickerRead({ size = STICKER_SIZE }: StickerProps) {
  const box = { width: 0.7 * size, height: 0.45 * size, viewBox: "0 0 110 70" };
  // These elements are used twice: plainly, and again in the layers above, whose opacity goes from
  // 0.3 to 1. The path serves as the key in both places.
  const ticks = READ_TICKS.map((tick) => (
    <Stroke key={tick.d} {...tick} width={7} dash={READ_DASH} />
  ));
  return (
    <Frame size={size} stillAtMs={2_600}>
      <Svg {...box}>{ticks}</Svg>
      {ticks.map((tick) => (
        <Moving key={tick.key} motion={LIGHTING_UP} style={[styles.layer, { top: 0.22 * size }]}>
          <Svg {...box}>{tick}</Svg>
        </Moving>
      ))}
      <Caption text="READ" fontSize={9} letterSpacing={2.8} />
    </Frame>
  );
}

/**
 * A ring grows from 26 to about 68 units while it fades out, so its leap back to the start isn't
 * seen as a shrinking ring.
 */
const SPREADING: Motion = {
  scale: loop(1, to(2.6, 1600, "out")),
  opacity: loop(0.6, to(0, 1600, "out")),
};

/** A dot sends out rings. */
export function StickerOnline({ size = STICKER_SIZE }: StickerProps) {
  // The second ring starts 800 ms later, half a round. Until then it waits at its first size
  // behind the dot, which is as large and drawn after it.
  return (
    <Frame size={size} stillAtMs={1_000}>
      <Moving motion={SPREADING} style={styles.ring} />
      <Moving motion={SPREADING} delayMs={800} style={styles.ring} />
      <View style={styles.presence} />
      <Caption text="ONLINE" fontSize={9} letterSpacing={2.8} />
    </Frame>
  );
}

const styles = StyleSheet.create({
  dots: { flexDirection: "row", gap: 10 },
  dot: { width: 12, height: 12, borderRadius: 6, backgroundColor: COLORS.accent },
  layer: { position: "absolute" },
  ring: {
    position: "absolute",
    width: 26,
    height: 26,
    borderWidth: 2,
    borderRadius: 13,
    borderColor: COLORS.accent,
  },
  presence: { width: 26, height: 26, borderRadius: 13, backgroundColor: COLORS.accent },
});
