import type { IdentityStatus, PublishStatus } from "@/store/identity";

/**
 * What takes the whole screen, the first that holds. Null: the tabs and the screens above them.
 */
export type FullScreen =
  "wiping" | "storageLocked" | "loading" | "loadFailed" | "onboarding" | Cover;

/** Lies over the user's place in the app, which is the same afterwards. */
export type Cover = "privacy" | "lock" | "updateRequired" | "networkError";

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
}

export function chooseFullScreen(facts: ScreenFacts): FullScreen | null {
  const { firstRun } = facts;
  if (facts.isWiping) return "wiping";
  if (facts.isStorageLocked) return "storageLocked";
  // It stays until what it opens is there, be it the user's profile or the decoy.
  const isLocked = facts.isLocked && facts.isColdLockDecided && firstRun === "over";
  if (isLocked) return facts.isPrivate ? "privacy" : "lock";
  const isLoading = facts.identityStatus === "loading" && !facts.hasIdentity; // not for a switch
  if (isLoading || firstRun === null || !facts.prefsHydrated) return "loading";
  if (firstRun === "loadFailed") return "loadFailed";
  if (firstRun === "shown") return "onboarding";
  if (!facts.isColdLockDecided) return "loading"; // or the chats would show before the lock
  if (facts.isPrivate) return "privacy";
  if (facts.isUpdateRequired) return "updateRequired";
  return facts.hasNetworkError ? "networkError" : null;
}

const COVERS: ReadonlySet<FullScreen> = new Set<Cover>([
  "privacy",
  "lock",
  "updateRequired",
  "networkError",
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
