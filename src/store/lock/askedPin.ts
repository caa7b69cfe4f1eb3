import { MAX_PIN_ATTEMPTS } from "./attempts";
import { isShownPin } from "./shownPin";

/**
 * The PIN that the open app asks for before a grave step. Wrong ones count neither at the lock nor
 * towards its wipe: so many in a row lock the app, whichever steps they were for.
 */

let wrongInARow = 0;

const listeners = new Set<() => void>();

/** Called when somebody has guessed too often. */
export function onGuessing(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Fails when it can't be told, which says nothing about the PIN. */
export async function judgeAskedPin(pin: string): Promise<"right" | "wrong" | "lastWrong"> {
  if (await isShownPin(pin)) {
    wrongInARow = 0;
    return "right";
  }
  wrongInARow++;
  if (wrongInARow < MAX_PIN_ATTEMPTS) return "wrong";
  wrongInARow = 0;
  for (const listener of [...listeners]) listener();
  return "lastWrong";
}
