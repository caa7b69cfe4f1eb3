import { create } from "zustand";
import { APP_VERSION } from "@/config";
import { getHomeRelay } from "@/net/homeRelay";
import { isOfficialRelay } from "@/net/relay";
import { appState } from "@/platform/appState";
import {
  isDisguiseActive,
  neutralContent,
  postLocalNotification,
  translateOffScreen,
} from "@/runtime/services";
import { isText, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { usePreferences } from "./preferences";

export { STORE_URL } from "@/config";

/** What the relay says at each login about the app's newest version, and the oldest it serves. */
export interface VersionAdvertisement {
  latestVersion?: string;
  minVersion?: string;
}

interface AppVersion {
  latestVersion: string | null;
  /** The oldest that the official relay serves: without a newer app the user gets no further. */
  minVersion: string | null;
  /** The same of another relay, which may say anything, and can be left. */
  relayMinVersion: string | null;
  /** The version whose banner was dismissed; forgotten when the app ends. */
  dismissedFor: string | null;
  /** The version that a notification has told of. */
  notifiedFor: string | null;
  hydrated: boolean;
  hydrate(): Promise<void>;
  applyAdvertisement(advertisement?: VersionAdvertisement | null): void;
  dismissBanner(): void;
}

const ITEM = "orvel.appversion.v1";
/** It is shown and stored, and a relay may say anything. */
const MAX_VERSION_LENGTH = 40;

/** Three whole numbers; anything else counts as 0.0.0. */
const partsOf = (version: string): number[] =>
  /^\d+\.\d+\.\d+$/.test(version.trim()) ? version.trim().split(".").map(Number) : [0, 0, 0];

/** Below 0 when `a` is the older one. */
export function compareVersions(a: string, b: string): number {
  const ofB = partsOf(b);
  return partsOf(a).reduce((result, part, i) => result || part - (ofB[i] ?? 0), 0);
}

export const isOlderThan = (a: string, b: string): boolean => compareVersions(a, b) < 0;

export const isUpdateRequired = ({ minVersion }: Pick<AppVersion, "minVersion">): boolean =>
  isOlderThan(APP_VERSION, minVersion ?? "");

type Advertised = Pick<AppVersion, "latestVersion" | "relayMinVersion" | "dismissedFor">;

/**
 * What the banner tells of. `isNeeded`: the user's own relay serves no older one. The decoy knows of no such
 * relay.
 */
export function updateToTell(
  state: Advertised,
  isDecoy = false,
): { version: string; isNeeded: boolean } | null {
  const { latestVersion, relayMinVersion, dismissedFor } = state;
  const isNeeded = !isDecoy && isOlderThan(APP_VERSION, relayMinVersion ?? "");
  const version = isNeeded ? relayMinVersion : latestVersion;
  const isNewer = version !== null && isOlderThan(APP_VERSION, version);
  return isNewer && version !== dismissedFor ? { version, isNeeded } : null;
}

const versionOrNull = (value: unknown): string | null =>
  isText(value) && value.length <= MAX_VERSION_LENGTH ? value : null;

export const useAppVersion = create<AppVersion>((set, get) => ({
  latestVersion: null,
  minVersion: null,
  relayMinVersion: null,
  dismissedFor: null,
  notifiedFor: null,
  hydrated: false,

  async hydrate() {
    const { notifiedFor } = parseRecord(await ss.get(ITEM).catch(() => null)) ?? {};
    set({ hydrated: true, ...(isText(notifiedFor) && { notifiedFor }) });
  },

  applyAdvertisement(advertisement) {
    const latestVersion = versionOrNull(advertisement?.latestVersion);
    const minVersion = versionOrNull(advertisement?.minVersion);
    set(
      isOfficialRelay(getHomeRelay())
        ? { latestVersion, minVersion, relayMinVersion: null }
        : { latestVersion, minVersion: null, relayMinVersion: minVersion },
    );
    if (latestVersion && isOlderThan(APP_VERSION, latestVersion)) void announce(latestVersion);
  },

  dismissBanner() {
    const update = updateToTell(get(), usePreferences.getState().duressActive);
    set({ dismissedFor: update?.version ?? null });
  },
}));

/** Once for each version. */
async function announce(version: string): Promise<void> {
  if (!useAppVersion.getState().hydrated) await useAppVersion.getState().hydrate();
  if (useAppVersion.getState().notifiedFor === version) return;
  if (!(await postNotice(version).catch(() => false))) return;
  useAppVersion.setState({ notifiedFor: version });
  await ss.set(ITEM, JSON.stringify({ notifiedFor: version })).catch(() => {});
}

/** Only while the app isn't on screen; there its banner tells. */
async function postNotice(version: string): Promise<boolean> {
  if (appState.current() === "active" || !usePreferences.getState().notifMaster) return false;
  const content = isDisguiseActive()
    ? await neutralContent("update")
    : { title: "Corvane", body: await translateOffScreen("appVersion.notifBody", { version }) };
  return postLocalNotification({
    channel: "corvane-messages",
    ...content,
    data: { appUpdate: true },
  });
}
