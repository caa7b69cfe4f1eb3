/*
 * Draws the pattern behind a chat and stores which one each contact has. An option is an index
 * into WALLPAPERS, and the same number picks the base colour in BASES and the case in draw, so the
 * three have to stay in step. ChatWallpaper paints the base first and the drawing over it; option
 * 1 is the base alone, and option 0 draws nothing.
 */
import { useId } from "react";
import { StyleSheet } from "react-native";
import Svg, {
  Circle,
  G,
  Path,
  Pattern,
  Polyline,
  RadialGradient,
  Rect,
  Stop,
} from "react-native-svg";
import { getIdItem, setIdItem } from "@/platform/secureStore/idItems";

/** The keys of their names. */
export const WALLPAPERS = [
  "wallpaper.none",
  "wallpaper.vault",
  "wallpaper.forest",
  "wallpaper.hex",
  "wallpaper.dots",
  "wallpaper.aurora",
  "wallpaper.circuit",
  "wallpaper.mark",
] as const;

const itemOf = (contactId: string): string => `orvel.wallpaper.${contactId}`;

/** The option chosen for a contact; 0, none, when it can't be read. Never fails. */
export async function loadWallpaper(contactId: string): Promise<number> {
  const stored = await getIdItem(itemOf(contactId)).catch(() => null);
  const option = Number.parseInt(stored ?? "0", 10);
  // "3" gives 3 and "9" gives 0, as there are 8 options. Text that is no number becomes NaN, which
  // fails both comparisons and gives 0 too.
  return option >= 0 && option < WALLPAPERS.length ? option : 0;
}

/**
 * The index is stored, not the name: another order of WALLPAPERS would change what contacts
 * already have. A failed write is left to the caller.
 */
export const saveWallpaper = (contactId: string, option: number): Promise<void> =>
  setIdItem(itemOf(contactId), String(option));

const INK = "#5bf2b9";
const BASES = [
  undefined,
  "#0a0e0d",
  "#0a0e0d",
  "#0a0e0d",
  "#0b1110",
  "#0a0e0d",
  "#090d0c",
  "#0a0e0d",
];

/**
 * Undefined for none lets the caller put its own background there.
 */
export const wallpaperBg = (option: number): string | undefined =>
  option > 0 ? "#0a0e0d" : undefined;

/** The drawing behind a conversation. It has the same colours in every palette. */
export function ChatWallpaper({ option }: { option: number }) {
  // Several drawings can be on screen at once, as in the picker. In a browser url(#id) is looked
  // up in the whole page, so each needs its own id.
  const id = useId();
  const base = BASES[option];
  // Covers option 0 and numbers outside the list.
  if (!base) return null;
  return (
    <Svg
      aria-hidden
      viewBox="0 0 400 800"
      preserveAspectRatio="xMidYMid slice"
      style={[StyleSheet.absoluteFill, styles.drawing]}
    >
      <Rect width={400} height={800} fill={base} />
      {draw(option, `wallpaper-${id}`)}
    </Svg>
  );
}

const fill = (id: string) => <Rect width={400} height={800} fill={`url(#${id})`} />;

function draw(option: number, id: string) {
  switch (option) {
    case 2:
      return (
        <>
          <RadialGradient id={id} cx="50%" cy="0%" r="100%">
            <Stop offset={0} stopColor="#10201a" />
            <Stop offset={0.58} stopColor="#0a0e0d" />
            <Stop offset={1} stopColor="#06090a" />
          </RadialGradient>
          {fill(id)}
        </>
      );
    // The hexagon spans 3 to 43 of 46 across and 3 to 49 of 52 down, so neighbours stay 6 apart.
    case 3:
      return (
        <>
          <Pattern id={id} width={46} height={52} patternUnits="userSpaceOnUse">
            <Path
              d="M23 3 43 14V38L23 49 3 38V14Z"
              fill="none"
              stroke={INK}
              strokeOpacity={0.11}
              strokeWidth={1.1}
            />
          </Pattern>
          {fill(id)}
        </>
      );
    // The dot reaches from 0.9 to 3.1, inside its tile; across the edge it would be cut.
    case 4:
      return (
        <>
          <Pattern id={id} width={15} height={15} patternUnits="userSpaceOnUse">
            <Circle cx={2} cy={2} r={1.1} fill={INK} fillOpacity={0.13} />
          </Pattern>
          {fill(id)}
        </>
      );
    case 5:
      return (
        <>
          <RadialGradient id={id} cx="86%" cy="90%" r="60%">
            <Stop offset={0} stopColor={INK} stopOpacity={0.18} />
            <Stop offset={0.62} stopColor={INK} stopOpacity={0} />
          </RadialGradient>
          {fill(id)}
        </>
      );
    case 6:
      return <Circuit />;
    // Drawn around (20, 20) and enlarged four times: 120 + 4 * 20 = 200 and 320 + 4 * 20 = 400,
    // the middle of the 400 by 800 drawing.
    case 7:
      return (
        <G opacity={0.1} transform="translate(120 320) scale(4)">
          <Path
            d="M20 2 35 10V30L20 38 5 30V10Z"
            fill="none"
            stroke={INK}
            strokeWidth={2.4}
            strokeLinejoin="round"
          />
          <Rect x={13} y={15} width={14} height={3.2} rx={0.4} fill={INK} />
          <Rect x={13} y={21.8} width={14} height={3.2} rx={0.4} fill={INK} fillOpacity={0.55} />
        </G>
      );
    default:
      return null;
  }
}

const TRACES = [
  "0,120 160,120 160,300 320,300",
  "400,60 400,220 300,220 300,420",
  "40,520 220,520 220,640",
  "360,700 360,560 260,560",
  "120,770 120,620 40,620",
];
/**
 * Each lies on a corner or an end of a trace, such as (160, 120) on the first, and has to move
 * along with it.
 */
const PADS = [
  { x: 160, y: 120 },
  { x: 320, y: 300 },
  { x: 300, y: 220 },
  { x: 220, y: 520 },
  { x: 260, y: 560 },
];

const Circuit = () => (
  <>
    {TRACES.map((points) => (
      <Polyline key={points} points={points} fill="none" stroke={INK} strokeOpacity={0.13} />
    ))}
    {PADS.map(({ x, y }) => (
      <Circle key={`${x} ${y}`} cx={x} cy={y} r={3} fill={INK} fillOpacity={0.22} />
    ))}
  </>
);

/** Without a size a browser keeps to the form of the drawing, which then lies under the composer. */
const styles = StyleSheet.create({
  drawing: { width: "100%", height: "100%", pointerEvents: "none" },
});
