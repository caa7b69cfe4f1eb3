/*
 * Re-encodes a picture at a width of 1280 and returns where the copy lies.
 */
import { pictures } from "@/platform/pictures";
import { translate } from "@/runtime/services";
import { WordedError } from "@/utils/wordedError";

const WIDTH = 1280;
const QUALITY = 0.85;

/** Gives a copy without metadata. */
export async function stripExif(uri: string): Promise<string> {
  try {
    const steps = [{ resizeToWidth: WIDTH }];
    return (await pictures.edit(uri, steps, { quality: QUALITY })).uri;
  } catch {
    // Replaces whatever went wrong with one translated sentence, so callers don't see the cause.
    throw new WordedError(translate("attachSheet.errorProcessImage"));
  }
}
