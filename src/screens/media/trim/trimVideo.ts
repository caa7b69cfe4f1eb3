import { create } from "zustand";
import { deviceNames } from "@/platform/deviceNames";
import { stripVideoMetadata } from "@/platform/videoTrim";
import { usePreferences } from "@/store/preferences";

/** A video that the user is asked to shorten. `finish` takes the new file, or null. */
export interface TrimRequest {
  uri: string;
  maxS: number;
  finish: (trimmed: string | null) => void;
}

/** The trim page lies over everything, and stays when another screen is opened below it. */
export const useTrimming = create<{ request: TrimRequest | null }>()(() => ({ request: null }));

usePreferences.subscribe(({ duressActive }, before) => {
  if (duressActive !== before.duressActive) useTrimming.getState().request?.finish(null);
});

const MAX_S = 90;
const EMULATORS = /x86|sdk_gphone|emulator|generic|ranchu|goldfish/;

/** There videos aren't shortened. */
export const ffmpegUnavailable = (names = deviceNames()): boolean =>
  EMULATORS.test(names.join(" ").toLowerCase());

/**
 * Lets the user choose a part of a video, and gives it as a new file without metadata. Null when
 * nothing comes of it; never fails. The original stays with the caller.
 */
export async function trimVideo(uri: string, maxS = MAX_S): Promise<string | null> {
  if (ffmpegUnavailable()) return stripVideoMetadata(uri).catch(() => null);
  useTrimming.getState().request?.finish(null);
  return new Promise((resolve) => {
    const request: TrimRequest = {
      uri,
      maxS,
      finish(trimmed) {
        if (useTrimming.getState().request === request) useTrimming.setState({ request: null });
        resolve(trimmed);
      },
    };
    useTrimming.setState({ request });
  });
}
