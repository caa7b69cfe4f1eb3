import { forgetRestored, useRestoredIdentity } from "../backup/restoredIdentity";
import { resetContacts, useContacts } from "../contacts";
import { forgetDistribution } from "../distribution";
import { resetMessages, useMessages } from "../messages";
import { resetScheduledMessages, useScheduledMessages } from "../scheduledMessages";
import { useTyping } from "../typing";
import { emptyChannelFeeds, emptyGroups, hydrateChannels, hydrateGroups } from "./engineHooks";

/** The stores that hold data of the active profile. */

export function emptyProfileStores(): void {
  forgetDistribution();
  forgetRestored();
  resetContacts();
  emptyGroups();
  emptyChannelFeeds();
  resetMessages();
  resetScheduledMessages();
  useTyping.setState({ typing: {} });
}

/** It has begun at this very moment, and read nothing yet. */
let begun: Promise<void> | null = null;

/**
 * What is needed before any screen asks for it. Never fails. A new identity has several callers at once,
 * which share one reading.
 */
export function loadProfileStores(): Promise<void> {
  if (begun) return begun;
  const loading = load();
  begun = loading;
  queueMicrotask(() => {
    begun = null;
  });
  return loading;
}

async function load(): Promise<void> {
  hydrateChannels();
  await Promise.allSettled([
    // The contacts come last of what their rows show, which are drawn once so.
    useMessages.getState().loadChatList(),
    useMessages.getState().loadAllUnreads(),
    useContacts.getState().hydrate(),
    hydrateGroups(),
    useMessages.getState().loadAllEphemeralTimers(),
    useScheduledMessages.getState().loadPending(),
    useRestoredIdentity.getState().load(),
  ]);
}
