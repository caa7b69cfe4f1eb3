import { ORVEL_EBADLEN, ORVEL_EFAIL, ORVEL_OK } from "./types";

/**
 * Turns a function that returns its results or throws into one that fills the caller's buffers
 * and answers a code. `failure` is the code for anything but a wrong length.
 */
export function fillAll(
  outs: readonly Uint8Array[],
  make: () => readonly Uint8Array[],
  failure = ORVEL_EFAIL,
): number {
  let made: readonly Uint8Array[];
  try {
    made = make();
  } catch (error) {
    return error instanceof TypeError ? ORVEL_EBADLEN : failure;
  }
  const fits = outs.every((out, i) => out.length === made[i]?.length);
  made.forEach((bytes, i) => {
    if (fits) outs[i]?.set(bytes);
    bytes.fill(0);
  });
  return fits ? ORVEL_OK : ORVEL_EBADLEN;
}

export const fill = (out: Uint8Array, make: () => Uint8Array, failure?: number): number =>
  fillAll([out], () => [make()], failure);
