import type { FoundPosition, PlaceName, Position } from "@/platform/location/types";
import { HOUR_MS } from "@/utils/durations";

/** What a shared place says, and for how long it stays. */

export const DURATIONS = ["15m", "1h", "8h", "eod"] as const;
export type Duration = (typeof DURATIONS)[number];

/** The keys of its label and of the line under it. */
export const DURATION_KEYS: Record<Duration, readonly [label: string, description: string]> = {
  "15m": ["location.duration15m", "location.duration15mDesc"],
  "1h": ["location.duration1h", "location.duration1hDesc"],
  "8h": ["location.duration8h", "location.duration8hDesc"],
  eod: ["location.durationEod", "location.durationEodDesc"],
};

export function expiryOf(duration: Duration, now: number): number {
  if (duration === "15m") return now + HOUR_MS / 4;
  if (duration === "1h") return now + HOUR_MS;
  if (duration === "8h") return now + 8 * HOUR_MS;
  return new Date(now).setHours(23, 59, 59, 999);
}

const ROUGH_M = 500;
/** About as much. */
const GRID = 200;
const roughly = (degrees: number): number => Math.floor(degrees * GRID + 0.5) / GRID;

export const roughPosition = ({ latitude, longitude }: Position): Position => ({
  latitude: roughly(latitude),
  longitude: roughly(longitude),
});

export const isRough = ({ accuracyM }: FoundPosition): boolean => accuracyM > ROUGH_M;

const joined = (parts: readonly (string | null | undefined)[], separator: string): string =>
  parts.filter(Boolean).join(separator);

type Translate = (key: string, values?: Record<string, string>) => string;

export interface Located {
  position: Position;
  /** Null: the phone knows none. */
  place: PlaceName | null;
  isSimulated: boolean;
  /** The phone doesn't know it any better than an approximate place tells it. */
  isRough?: boolean;
}

/** In place of a position that can't be had. The screen says so, and the name does as well. */
export const NOWHERE: Located = {
  position: { latitude: 47.3769, longitude: 8.5417 },
  place: null,
  isSimulated: true,
};

/** An approximate place never names a street, or says more digits than it may. */
export function placeText(located: Located, isExact: boolean, translate: Translate): string {
  const { position, place, isSimulated } = located;
  if (isSimulated) return translate("location.simulated");
  const area = joined([place?.city || place?.subregion, place?.country], ", ");
  if (isExact) {
    const street = joined([place?.street, place?.streetNumber], " ");
    const name = joined([street, area], ", ");
    return name || `${position.latitude.toFixed(5)}, ${position.longitude.toFixed(5)}`;
  }
  const { latitude, longitude } = roughPosition(position);
  const neighbourhood = translate("location.approximateNeighborhood");
  return place
    ? joined([neighbourhood, area], ", ")
    : `${latitude.toFixed(4)}, ${longitude.toFixed(4)}`;
}

/** Recipients' phones read it again: "📍 … (precision, for duration): place (Lat: 1, Lon: 2)". */
export function locationMessage(
  located: Located,
  isExact: boolean,
  duration: Duration,
  translate: Translate,
): string {
  const name = placeText(located, isExact, translate);
  const { latitude, longitude } = isExact ? located.position : roughPosition(located.position);
  const place = isExact ? name : translate("location.areaOf", { name });
  return translate("location.sharedMsgFormat", {
    precision: translate(isExact ? "location.exact" : "location.approximate"),
    duration: translate(DURATION_KEYS[duration][0]),
    location: `${place} (Lat: ${latitude.toFixed(4)}, Lon: ${longitude.toFixed(4)})`,
  });
}
