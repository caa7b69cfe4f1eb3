/*
 * Plays the system's pickers from a queue that a test fills beforehand. A picker call takes the
 * oldest choice, so choices have to be queued in the order of the calls. The chosen bytes are
 * written to the folder for picked files, as real copies would be, and a denied choice fails with
 * `PickerDeniedError`.
 */
import { guarded } from "../faults";
import { files } from "../files";
import { placeForPicked, refuseAbove } from "./picked";
import { type PickedFile, PickerDeniedError, type Pickers } from "./types";

export { PickerDeniedError } from "./types";

/** A file that the user has somewhere on the phone. */
interface HandedIn extends Omit<PickedFile, "uri" | "size"> {
  bytes: Uint8Array;
}

type Choice = readonly HandedIn[] | "denied";

/**
 * Emptied only by use: what one test leaves over goes to the next picker call.
 */
const choices: Choice[] = [];

/** For tests: what the user will choose in the next picker. Without a choice, pickers are cancelled. */
export const choose = (choice: Choice): void => void choices.push(choice);

async function copy({ bytes, ...rest }: HandedIn): Promise<PickedFile> {
  const uri = placeForPicked(rest.name ?? "");
  await files.writeBytes(uri, bytes);
  return { ...rest, uri, size: bytes.length };
}

async function chosen(limit?: number, maxBytes?: number): Promise<PickedFile[]> {
  const choice = choices.shift() ?? [];
  if (choice === "denied") throw new PickerDeniedError();
  // Checked before the first write, so a file that is too large leaves no copies of the others.
  if (maxBytes !== undefined) {
    refuseAbove(
      maxBytes,
      choice.map(({ name = "", bytes }) => ({ name, size: bytes.length })),
    );
  }
  // Without a limit, `slice` keeps the whole choice.
  return Promise.all(choice.slice(0, limit).map(copy));
}

const one = async (): Promise<PickedFile | null> => (await chosen(1))[0] ?? null;

export const pickers: Pickers = {
  pickPictures: (limit) => guarded("pickers", "pickPictures", () => chosen(limit)),
  pickVideo: () => guarded("pickers", "pickVideo", one),
  pickDocuments: (maxBytes) =>
    guarded("pickers", "pickDocuments", () => chosen(undefined, maxBytes)),
  takePicture: () => guarded("pickers", "takePicture", one),
};
