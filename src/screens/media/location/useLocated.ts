import { useEffect, useState } from "react";
import { location } from "@/platform/location";
import type { PlaceName, Position } from "@/platform/location/types";
import { withPickingGuard } from "@/platform/pickers/picking";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { isRough, type Located, NOWHERE, roughPosition } from "./place";

/** Indoors there may never be a position, and on some phones never a name. */
const POSITION_LIMIT_MS = 20_000;
const NAME_LIMIT_MS = 5_000;

/** The phone asks a service for it that is mostly Google's, and past Tor. */
const nameOf = (position: Position): Promise<PlaceName | null> =>
  withTimeLimit(NAME_LIMIT_MS, "no name", () => location.nameOf(position)).catch(() => null);

/** Named as exactly as it is shared. Until then nobody learns more than the rounded place. */
export const toShare = async (located: Located, isExact: boolean): Promise<Located> =>
  isExact && !located.isSimulated ? { ...located, place: await nameOf(located.position) } : located;

async function find(): Promise<Located> {
  const found = await withTimeLimit(POSITION_LIMIT_MS, "no position", location.current);
  const position = { latitude: found.latitude, longitude: found.longitude };
  const place = await nameOf(roughPosition(position));
  return { position, place, isSimulated: false, isRough: isRough(found) };
}

/**
 * Where the phone is, looked up again each time the user chooses a precision, also the same one; null
 * until the first look-up has ended.
 */
export function useLocated(choice: { isExact: boolean }): {
  located: Located | null;
  isDenied: boolean;
} {
  const [located, setLocated] = useState<Located | null>(null);
  const [isDenied, setDenied] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another choice looks again
  useEffect(() => {
    let isWanted = true;
    const look = async () => {
      const isGranted = await withPickingGuard(location.requestAccess);
      const found = isGranted ? await find() : NOWHERE;
      if (!isWanted) return;
      setDenied(!isGranted);
      setLocated(found);
    };
    look().catch(() => {
      if (isWanted) setLocated((before) => before ?? NOWHERE); // a position that is known stays
    });
    return () => {
      isWanted = false;
    };
  }, [choice]);
  return { located, isDenied };
}
