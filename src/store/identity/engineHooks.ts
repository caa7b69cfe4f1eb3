import type { Identity } from "@/crypto/identity";
import { hook } from "@/runtime/hook";

/** What the identity asks of the engine, groups and channels, which are built on top of it. */

const nothing = (): void => {};
const nothingLater = async (): Promise<void> => {};

/** Fails when the relay can't be reached from this phone at all. */
export const goOnline = hook<(identity: Identity) => unknown>(nothing);

/** Without Tor the app goes on offline. */
export function goOnlineIfPossible(identity: Identity): void {
  try {
    goOnline(identity);
  } catch {}
}

export const goOffline = hook<() => void>(nothing);
export const withdrawPush = hook<() => Promise<void>>(nothingLater);
export const announceProfile = hook<(identity: Identity) => Promise<void>>(nothingLater);

/** For contacts that came back with a backup, and don't know how this phone is reached. */
export const greetRestored =
  hook<(identity: Identity, restored: readonly string[]) => Promise<void>>(nothingLater);

/** Of the groups in memory. */
export const emptyGroups = hook<() => void>(nothing);
/** What is read of public channels is each profile's own. */
export const emptyChannelFeeds = hook<() => void>(nothing);
/** Doesn't wait: nothing that arrives is judged by them. */
export const hydrateChannels = hook<() => void>(nothing);
export const hydrateGroups = hook<() => Promise<void>>(nothingLater);
