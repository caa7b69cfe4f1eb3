import { setTimeout as pause } from "node:timers/promises";
import type { Phone } from "./phone";
import type { Relays } from "./relays";
import { until } from "./until";

const LOGIN = "mailbox:auth:response";
/** Longer than anybody waits for a mailbox. */
const PATIENCE_MS = 6_000;

/**
 * Starts the app anew, and lets what it sends go by its recipients' names, as when the login to its
 * mailbox takes long over Tor. Gives the function that lets mailboxes in again.
 */
export async function withholdMailbox(relays: Relays, phone: Phone): Promise<() => void> {
  const { official } = relays;
  official.spoil(LOGIN, { dropped: true, times: Number.POSITIVE_INFINITY });
  await phone.restart();
  await phone.isOnline();
  await relays.jump(PATIENCE_MS);
  return () => {
    official.spoil(LOGIN, {});
    official.dropConnections();
  };
}

/** Ten times as fast as the clock: the relays still answer in time. */
export const passUntil = (relays: Relays, isSo: () => unknown): Promise<unknown> =>
  until(async () => {
    if (await isSo()) return true;
    await relays.jump(1_000);
    await pause(100);
    return false;
  });
