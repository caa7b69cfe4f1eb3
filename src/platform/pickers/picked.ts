import { randomUuid } from "@/crypto/uuid";
import { translate } from "@/runtime/services";
import { WordedError } from "@/utils/wordedError";
import { files } from "../files";

/** The folder of everything that was picked. */
export const pickedFolder = (): string => `${files.cacheDirectory}picked/`;

/** Lets players and openers know what it is; a name of the user's would tell more than that. */
const extensionOf = (name: string): string => /\.[a-z0-9]{1,8}$/i.exec(name)?.[0] ?? "";

/** Where a picked file goes. Two never share a place. */
export const placeForPicked = (name: string): string =>
  `${pickedFolder()}${randomUuid()}${extensionOf(name).toLowerCase()}`;

/** To be called before any of them is copied, as far as their sizes are known. */
export function refuseAbove(
  maxBytes: number,
  chosen: readonly { name: string; size?: number }[],
): void {
  const tooLarge = chosen.find(({ size = 0 }) => size > maxBytes);
  if (!tooLarge) return;
  throw new WordedError(translate("failures.fileTooLarge", { name: tooLarge.name }));
}
