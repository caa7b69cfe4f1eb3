import type { AlertButton } from "@/runtime/services";
import { isDuress, rememberShownData } from "@/store/shownData";

export type { AlertButton };

export interface AlertEntry {
  id: number;
  title: string;
  message: string | undefined;
  buttons: AlertButton[];
  /** Asked in the decoy, and not by the user's own profile. */
  isOfDecoy: boolean;
}

/** Null once nothing is left to show. */
type ShowAlert = (entry: AlertEntry | null) => void;

const FADE_MS = 200;

const queue: AlertEntry[] = [];
let showAlert: ShowAlert | null = null;
/** The alert that was answered and is fading out. It still heads the queue. */
let fading: AlertEntry | null = null;

let lastId = 0;

const entryOf = (title: string, message?: string, buttons?: AlertButton[]): AlertEntry => ({
  id: ++lastId,
  title,
  message,
  buttons: buttons?.length ? buttons : [{ text: "OK" }],
  isOfDecoy: isDuress(),
});

/**
 * Can be called from anywhere, also before a screen exists: alerts wait for their turn, and until the
 * app is unlocked.
 */
export function themedAlert(...content: Parameters<typeof entryOf>): void {
  if (isLocked) held.push(entryOf(...content));
  else add(entryOf(...content));
}

/**
 * To be called before a wait: gives what tells how it went. Nobody hears of it in another profile, or in
 * the decoy, which may be shown by then.
 */
export function alertAfterWait(): typeof themedAlert {
  const isStillShown = rememberShownData();
  return (...content) => {
    if (isStillShown()) themedAlert(...content);
  };
}

/** Whether an alert with these buttons still waits for an answer. */
export const isUnanswered = (buttons: AlertButton[]): boolean =>
  [...queue, ...held].some((entry) => entry.buttons === buttons && entry !== fading);

/** Only for what the lock screen itself asks. */
export const alertOnLock = (...content: Parameters<typeof entryOf>): void =>
  add(entryOf(...content));

function add(entry: AlertEntry): void {
  queue.push(entry);
  if (queue.length === 1) showHead();
}

function showHead(): void {
  showAlert?.(queue[0] ?? null);
}

/** From before the app was locked, or meanwhile: the lock must not show them. */
let held: AlertEntry[] = [];
let isLocked = false;

export function holdAlerts(): void {
  isLocked = true;
  held = [...held, ...queue.splice(0).filter((entry) => entry !== fading)];
  fading = null;
  showHead();
}

/**
 * The user's own wait until the decoy is left. What was asked in the decoy goes with it: an answer would
 * act on the user's own profile.
 */
export function releaseAlerts({ isDecoy }: { isDecoy: boolean }): void {
  isLocked = false;
  const wasEmpty = queue.length === 0;
  queue.push(...held.filter(({ isOfDecoy }) => isOfDecoy === isDecoy));
  held = isDecoy ? held.filter(({ isOfDecoy }) => !isOfDecoy) : [];
  if (wasEmpty) showHead();
}

/** Their profile is gone. */
export function forgetHeldAlerts(): void {
  held = [];
}

/** Returns the function that takes the host away again. */
export function hostAlerts(show: ShowAlert): () => void {
  showAlert = show;
  if (!fading) showHead();
  return () => {
    if (showAlert === show) showAlert = null;
  };
}

/** A second tap on an alert that is already fading does nothing. */
export function dismissAlert(entry: AlertEntry, onDismissed?: () => void): void {
  held = held.filter((other) => other !== entry); // its work has ended behind the lock
  if (entry !== queue[0] || entry === fading) return;
  fading = entry;
  setTimeout(() => {
    onDismissed?.();
    if (fading !== entry) return; // the app has been locked meanwhile
    fading = null;
    queue.shift();
    showHead();
  }, FADE_MS);
}
