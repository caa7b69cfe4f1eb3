import { getActiveDbSlot } from "@/utils/slots";

/**
 * Whose data may be read and written. Work that was begun for one profile never goes on in another
 * one's database, and in duress mode all databases are closed.
 */

/**
 * The work belongs to a profile that isn't the active one any more, or is hidden behind the duress
 * PIN. It ends with this: whoever catches it and goes on works on another profile's data.
 */
export class ProfileChangedError extends Error {
  override name = "ProfileChangedError";
  constructor(message = "the active profile has changed") {
    super(message);
  }
}

/** Counts how often a profile became the active one, or had its database started anew. */
let activations = 0;
/** Epoch ms. */
let latestActivationAt = Date.now();
/** Counts how often duress mode has begun or ended. */
let modeChanges = 0;
let isDuress = false;

/** Whatever was begun before fails from now on. */
export function endEarlierWork(): void {
  activations += 1;
  latestActivationAt = Date.now();
}

/** Nothing that was begun for the active profile before that time is still under way. */
export const activeSince = (): number => latestActivationAt;

/** Only for the preferences, whose flag this follows at once. */
export function followDuressMode(isOn: boolean): void {
  if (isOn === isDuress) return;
  isDuress = isOn;
  modeChanges += 1;
}

/** For what is stored outside the database: nothing of the decoy is. */
export const isDuressMode = (): boolean => isDuress;

/** Fails for another profile. It holds in duress mode too. */
export function guardActivation(slot = getActiveDbSlot()): () => void {
  const own = slot === getActiveDbSlot() ? activations : null;
  return () => {
    if (own !== activations) throw new ProfileChangedError();
  };
}

/** Fails in duress mode, and after it for what was begun before or in it. */
export function guardMode(): () => void {
  const own = isDuress ? null : modeChanges;
  return () => {
    if (own !== modeChanges) throw new ProfileChangedError("not available"); // may be shown there
  };
}

/**
 * Gives a check that fails as soon as the profile isn't the active one any more, or duress mode has
 * begun. Every call of `withDb` makes it by itself, before and after its work, so a chain of such
 * calls never goes on in another profile's database. The caller makes it after any other wait
 * (network, key store, files, a lock), and in every `catch` that goes on: see `runForProfile`.
 */
export function guardProfile(slot?: string): () => void {
  const checkActivation = guardActivation(slot);
  const checkMode = guardMode();
  return () => {
    checkActivation();
    checkMode();
  };
}

/**
 * The result of a step that may fail, and null when it does. Only a change of profile ends the work,
 * however the step has ended.
 */
export async function tryForProfile<T>(step: Promise<T>): Promise<T | null> {
  const checkProfile = guardProfile();
  const result = await step.catch(() => null);
  checkProfile();
  return result;
}
