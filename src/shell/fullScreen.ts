import type { IdentityStatus, PublishStatus } from "@/store/identity";
import { CALL_SCREENS, type CallScreenName } from "./callScreens";

/**
 * What takes the whole screen, the first that holds. Null: the tabs and the screens above them.
 */
export type FullScreen =
  "wiping" | "storageLocked" | "loading" | "loadFailed" | "onboarding" | Cover;

/** Lies over the user's place in the app, which is the same afterwards. */
export type Cover = "privacy" | "lock" | "updateRequired" | "networkError" | CallScreenName;

export interface ScreenFacts {
  isWiping: boolean;
  isStorageLocked: boolean;
  identityStatus: IdentityStatus;
  hasIdentity: boolean;
  /** Null: not decided yet. */
  firstRun: "shown" | "loadFailed" | "over" | null;
  prefsHydrated: boolean;
  isColdLockDecided: boolean;
  isPrivate: boolean;
  isLocked: boolean;
  isUpdateRequired: boolean;
  hasNetworkError: boolean;
  /** Of either kind. */
  hasCall: boolean;
  callScreen: CallScreenName | null;
}

export function chooseFullScreen(facts: ScreenFacts): FullScreen | null {
  const { firstRun } = facts;
  if (facts.isWiping) return "wiping";
  if (facts.isStorageLocked) return "storageLocked";
  // It stays until what it opens is there, be it the user's profile or the decoy.
  const isLocked = facts.isLocked && facts.isColdLockDecided && firstRun === "over";
  if (isLocked) return facts.isPrivate ? "privacy" : "lock";
  const isLoading = facts.identityStatus === "loading" && !facts.hasIdentity; // not for a switch
  if (isLoading || firstRun === null) return "loading";
  if (firstRun === "loadFailed") return "loadFailed"; // also where the settings can't be read either
  if (!facts.prefsHydrated) return "loading";
  if (firstRun === "shown") return "onboarding";
  if (!facts.isColdLockDecided) return "loading"; // or the chats would show before the lock
  if (facts.isPrivate) return "privacy";
  if (facts.isUpdateRequired) return "updateRequired";
  const tellsOfNetwork = facts.hasNetworkError && !facts.hasCall; // or nobody could hang up
  return tellsOfNetwork ? "networkError" : facts.callScreen;
}

const COVERS: ReadonlySet<FullScreen> = new Set<Cover>([
  "privacy",
  "lock",
  "updateRequired",
  "networkError",
  ...CALL_SCREENS,
]);
export const isCover = (screen: FullScreen): screen is Cover => COVERS.has(screen);

/** Nobody is told of a missing relay while the identity isn't registered there yet. */
export const shouldArmNetErrorTimer = (state: {
  showOnboarding: boolean;
  publishStatus: PublishStatus;
}): boolean =>
  !state.showOnboarding &&
  state.publishStatus !== "publishing" &&
  state.publishStatus !== "unknown";
