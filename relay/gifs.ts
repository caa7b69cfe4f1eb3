/*
 * Draws looping animations from formulas and serves them as GIF files. The search route lists
 * matching names with their addresses. The other route draws a picture when it is first asked for
 * and keeps the finished bytes in a map that lives as long as the module. Each formula gives a
 * shade per point and moment; that becomes a place in a colour table between two colours, then a
 * GIF code.
 */
import type { Route } from "./http";
import { Refusal } from "./input";

/** A few small animations, drawn here. This relay asks no other service. */

const WIDTH = 120;
const HEIGHT = 90;
const FRAMES = 12;
const FRAME_TIME = 8; // hundredths of a second
const COLOURS = 128;
/**
 * Bits of a pixel: 128 colours need 7. The two control codes 128 and 129 take one bit more, so
 * each code fills exactly one byte.
 */
const CODE_SIZE = 7;
const CLEAR = COLOURS;
const END = COLOURS + 1;
/** As many codes as fit before they would grow to nine bits. */
const RUN = 120;

type Rgb = readonly [number, number, number];
/** Gives a colour's place in the table: 0 is the ground, 127 the full colour. */
type Drawing = (x: number, y: number, time: number) => number;

/**
 * Low byte first, as GIF wants its 16-bit numbers: 120 gives 120, 0.
 */
const short = (value: number): number[] => [value & 255, value >> 8];

/**
 * Writes valid LZW data without compressing: each pixel goes out as its own code. The clear before
 * each 120 pixels empties the reader's table before its codes would widen to nine bits. 10800
 * pixels make 90 clears and one end, 10891 codes in 43 blocks, the last 181 long.
 */
function imageData(pixels: readonly number[]): number[] {
  const codes: number[] = [];
  pixels.forEach((pixel, i) => {
    if (i % RUN === 0) codes.push(CLEAR);
    codes.push(pixel);
  });
  codes.push(END);
  const blocks: number[] = [CODE_SIZE];
  for (let at = 0; at < codes.length; at += 255) {
    const block = codes.slice(at, at + 255);
    blocks.push(block.length, ...block);
  }
  // An empty block ends the image data.
  return [...blocks, 0];
}

function animate([ground, ink]: readonly [Rgb, Rgb], draw: Drawing): Buffer {
  // Mixes the two colours channel by channel. From red 12 to red 91, place 0 gives 12, place 64
  // about 52 and place 127 gives 91.
  const between = (i: number) =>
    ground.map((from, channel) => from + (((ink[channel] ?? 0) - from) * i) / (COLOURS - 1));
  const table = Array.from({ length: COLOURS }, (_, i) => between(i).map(Math.round)).flat();
  const frames = Array.from({ length: FRAMES }, (_, frame) => {
    const pixels = Array.from({ length: WIDTH * HEIGHT }, (_, i) => {
      // Time runs from 0 to 11/12 and never reaches 1, which would repeat the first frame and make
      // the loop stutter.
      const shade = draw((i % WIDTH) / WIDTH, Math.floor(i / WIDTH) / HEIGHT, frame / FRAMES);
      // Drawings may overshoot 0 to 1. Without the clamp a pixel could pass 127 and be read as the
      // clear or end code.
      return Math.round(Math.min(1, Math.max(0, shade)) * (COLOURS - 1));
    });
    const control = [0x21, 0xf9, 4, 0, ...short(FRAME_TIME), 0, 0];
    const place = [0x2c, 0, 0, 0, 0, ...short(WIDTH), ...short(HEIGHT), 0];
    return [...control, ...place, ...imageData(pixels)];
  });
  // A repeat count of 0 means without end.
  const forever = [0x21, 0xff, 11, ...Buffer.from("NETSCAPE2.0"), 3, 1, 0, 0, 0];
  return Buffer.from([
    ...Buffer.from("GIF89a"),
    ...short(WIDTH),
    ...short(HEIGHT),
    0x80 | (CODE_SIZE - 1),
    0,
    0,
    ...table,
    ...forever,
    ...frames.flat(),
    0x3b,
  ]);
}

const TURN = 2 * Math.PI;
/**
 * Measured in picture heights: x is stretched by 120/90, or circles would come out as ovals.
 */
const distance = (x: number, y: number, toX: number, toY: number): number =>
  Math.hypot((x - toX) * (WIDTH / HEIGHT), y - toY);

const ANIMATIONS: Record<string, () => Buffer> = {
  hello: () =>
    animate(
      [
        [12, 24, 22],
        [91, 242, 185],
      ],
      (x, y, time) => {
        const height = 0.5 + 0.25 * Math.sin(TURN * time);
        // Full colour up to a distance of 0.095, ground from 0.22 on; the factor 8 sets how soft
        // the edge between them is.
        return 8 * (0.22 - distance(x, y, 0.5, height));
      },
    ),
  waves: () =>
    animate(
      [
        [16, 20, 48],
        [80, 160, 255],
      ],
      (x, y, time) => 0.5 + 0.5 * Math.sin(TURN * (2 * x + time) + 6 * y),
    ),
  sun: () =>
    animate(
      [
        [60, 20, 40],
        [255, 200, 60],
      ],
      (x, y, time) => {
        const angle = Math.atan2(y - 0.5, x - 0.5);
        // Eight rays. During one loop they turn by one ray's spacing, so the last frame leads into
        // the first.
        const rays = 0.3 + 0.08 * Math.sin(8 * angle + TURN * time);
        return 10 * (rays - distance(x, y, 0.5, 0.5));
      },
    ),
  dance: () =>
    animate(
      [
        [30, 10, 40],
        [240, 90, 180],
      ],
      (x, y, time) => {
        const across = 0.5 + 0.3 * Math.cos(TURN * time);
        // Twice as fast as the way across, which makes the path a lying figure eight.
        const down = 0.5 + 0.3 * Math.sin(2 * TURN * time);
        return 9 * (0.14 - distance(x, y, across, down));
      },
    ),
  rings: () =>
    animate(
      [
        [10, 30, 20],
        [140, 255, 120],
      ],
      (x, y, time) => 0.5 + 0.5 * Math.cos(TURN * (4 * distance(x, y, 0.5, 0.5) - time)),
    ),
  rain: () =>
    animate(
      [
        [14, 18, 26],
        [150, 190, 220],
      ],
      (x, y, time) => {
        const column = Math.floor(x * 16);
        // Shifts each of the 16 columns by its own part of the loop: column 3 starts at 1.11 % 1 =
        // 0.11.
        const drop = (time + column * 0.37) % 1;
        return 12 * (0.06 - Math.abs(y - drop));
      },
    ),
};

const drawn = new Map<string, Buffer>();

function gifOf(name: string): Buffer | undefined {
  // An own property only, or a name such as "constructor" would find a function of the prototype.
  const draw = Object.hasOwn(ANIMATIONS, name) ? ANIMATIONS[name] : undefined;
  const gif = drawn.get(name) ?? draw?.();
  // Unknown names are not stored, so requests can't grow the map beyond the table.
  if (gif) drawn.set(name, gif);
  return gif;
}

export function gifRoutes(onion: string): Route[] {
  const entry = (id: string) => {
    const format = { url: `http://${onion}/proxy/gif/${id}.gif`, dims: [WIDTH, HEIGHT] };
    return { id, media_formats: { nanogif: format, tinygif: format } };
  };
  return [
    {
      name: "GET /proxy/gif",
      handle: ({ query }) => {
        // Without a search text this is empty, and every name includes the empty text: all are
        // listed.
        const wanted = (query.get("q") ?? "").trim().toLowerCase();
        const names = Object.keys(ANIMATIONS).filter((name) => name.includes(wanted));
        return { status: 200, body: { results: names.map(entry) } };
      },
    },
    {
      name: "GET /proxy/gif/:name",
      handle: ({ param }) => {
        // The addresses given out end in .gif, the table's names don't; "sun.gif" and "sun" find
        // the same picture.
        const gif = gifOf(param.replace(/\.gif$/, ""));
        if (!gif) throw new Refusal("no_such_gif", 404);
        return { status: 200, body: gif };
      },
    },
  ];
}
