import { useConnection } from "@/store/connection";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";

// What tests can call in a phone: the functions that the screens call.

/** A store's actions, and its values as they are at the moment of the call. */
const live = <State extends object>(store: { getState(): State }): State =>
  new Proxy({} as State, { get: (_, key) => store.getState()[key as keyof State] });

export const connection = live(useConnection);
export const contacts = live(useContacts);
export const identity = live(useIdentity);
export const messages = live(useMessages);
export const preferences = live(usePreferences);
export const profiles = live(useProfiles);

export * as db from "@/db/local";
// The phone's own side of the app.
export { moveApp } from "@/platform/appState.node";
export { bootPlatform } from "@/platform/boot";
export { setFault } from "@/platform/faults";
export { files } from "@/platform/files";
export { secureStore } from "@/platform/secureStore";
export { setTorTroubles } from "@/platform/tor/troubles";
export { startApp } from "@/runtime/start";
export * as client from "@/socket/client";
