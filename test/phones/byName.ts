import { setTimeout as pause } from "node:timers/promises";
import type { Phone } from "./phone";
import type { Relays } from "./relays";
import { until } from "./until";

const LOGIN = "mailbox:auth:response";
/** Longer than the login to a mailbox is waited for. */
const PATIENCE_MS = 31_000;
/** Connections outlast it. */
const MOMENT_MS = 50_000;
const MOMENTS = 4;

/**
 * Starts the app anew, at a relay that lets nobody into mailboxes. What it sends then goes by its
 * recipients' names after a while: see `passPatience`. Gives the function that lets mailboxes in again.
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

/** For so long a text is for its recipient's mailbox alone. */
export async function passPatience(relays: Relays): Promise<void> {
  for (let moment = 0; moment < MOMENTS; moment++) {
    await relays.jump(MOMENT_MS);
    await pause(500);
  }
}

/** Ten times as fast as the clock: the relays still answer in time. */
export const passUntil = (relays: Relays, isSo: () => unknown): Promise<unknown> =>
  until(async () => {
    if (await isSo()) return true;
    await relays.jump(1_000);
    await pause(100);
    return false;
  });
