import { useEffect, useState } from "react";
import { location } from "@/platform/location";
import type { Position } from "@/platform/location/types";
import { withPickingGuard } from "@/utils/picking";
import { type Located, SIMULATED } from "./place";

const nowhere: Located = { position: SIMULATED.position, place: null, isSimulated: true };

/** Names come from the phone's maker on some phones: they may never come. */
const NAME_LIMIT_MS = 5_000;

const nameOf = (position: Position): Promise<Located["place"]> =>
  Promise.race([
    location.nameOf(position),
    new Promise<null>((resolve) => setTimeout(() => resolve(null), NAME_LIMIT_MS)),
  ]).catch(() => null);

/** Where the phone is; null until that is known. */
export function useLocated(): { located: Located | null; isDenied: boolean } {
  const [located, setLocated] = useState<Located | null>(null);
  const [isDenied, setDenied] = useState(false);
  useEffect(() => {
    let isWanted = true;
    const find = async (): Promise<Located> => {
      const isGranted = await withPickingGuard(() => location.requestAccess());
      if (isWanted) setDenied(!isGranted);
      if (!isGranted) return nowhere;
      const { latitude, longitude } = await location.current();
      const position = { latitude, longitude };
      return { position, place: await nameOf(position), isSimulated: false };
    };
    void find()
      .catch(() => nowhere)
      .then((found) => isWanted && setLocated(found));
    return () => {
      isWanted = false;
    };
  }, []);
  return { located, isDenied };
}
