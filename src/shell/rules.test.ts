/*
 * Checks the shell's decisions by calling them with plain values, without drawing a screen: what
 * covers the app, how a call shows, where back leads and when the lock comes. Most tables lay a
 * few changed facts over a calm baseline, so a row names only what matters to it. Rows that change
 * several facts at once fix which of them wins.
 */
import { expect, it } from "vitest";
import { resolveBackPress, shouldCompleteSwipeBack } from "./backPress";
import { type Calls, chooseCallBar, chooseCallScreen } from "./callScreens";
import { chooseFullScreen, type ScreenFacts } from "./fullScreen";
import { coldLockAction, locksOnReturn } from "./lockRules";

/**
 * Nothing covers the app with these facts, as the first row below confirms with null.
 */
const IN_APP: ScreenFacts = {
  isWiping: false,
  isStorageLocked: false,
  identityStatus: "ready",
  hasIdentity: true,
  firstRun: "over",
  prefsHydrated: true,
  isColdLockDecided: true,
  isPrivate: false,
  isLocked: false,
  isUpdateRequired: false,
  hasNetworkError: false,
  hasCall: false,
  callScreen: null,
};

// The first rows drop one fact at a time to show the order: privacy, then lock, then update. A
// call's page comes before a network error but after the lock.
it.each<[Partial<ScreenFacts>, ReturnType<typeof chooseFullScreen>]>([
  [{}, null],
  [{ hasNetworkError: true, isUpdateRequired: true, isLocked: true, isPrivate: true }, "privacy"],
  [{ hasNetworkError: true, isUpdateRequired: true, isLocked: true }, "lock"],
  [{ hasNetworkError: true, isUpdateRequired: true }, "updateRequired"],
  [{ hasNetworkError: true, isLocked: true, hasCall: true, callScreen: "call" }, "lock"],
  [{ hasNetworkError: true, hasCall: true, callScreen: "call" }, "call"],
  [{ hasNetworkError: true, hasCall: true }, null], // a call in a floating bar
  [{ isColdLockDecided: false, isLocked: true }, "loading"],
  [{ identityStatus: "loading" }, null], // another profile is on its way
  [{ identityStatus: "loading", hasIdentity: false }, "loading"],
  [{ firstRun: "loadFailed", hasIdentity: false, isPrivate: true }, "loadFailed"],
  [{ firstRun: "loadFailed", hasIdentity: false, prefsHydrated: false }, "loadFailed"],
  [{ prefsHydrated: false }, "loading"],
  [{ firstRun: "shown", isPrivate: true }, "onboarding"],
  [{ isStorageLocked: true, firstRun: null }, "storageLocked"],
  [{ isStorageLocked: true, isWiping: true }, "wiping"],
])("the whole screen is taken, with %j, by %s", (facts, screen) => {
  expect(chooseFullScreen({ ...IN_APP, ...facts })).toBe(screen);
});

// After the facts come the page, the bar while nothing covers the app, and the bar while something
// does.
it.each<[Partial<Calls>, string | null, string | null, string | null]>([
  [{}, null, null, null],
  [{ status: "incoming-ringing" }, "incomingCall", null, null],
  [{ status: "outgoing-ringing" }, "call", null, "call"],
  [{ status: "in-call", isSmall: true }, null, "call", "call"],
  [{ status: "ended" }, "call", null, null],
  [{ groupStatus: "ringing-out" }, "groupCall", null, "group"],
  [{ groupStatus: "in-call" }, null, null, "group"],
  [{ groupStatus: "in-call", isGroupSmall: true }, null, "group", "group"],
])(
  "a call with %j shows the page %s and the bar %s, or %s when covered",
  (calls, page, bar, covered) => {
    const none: Calls = {
      status: "idle",
      isSmall: false,
      groupStatus: "idle",
      isGroupSmall: false,
    };
    const shown = { ...none, ...calls };
    // False comes first to match the order of the expected columns, which are compared by
    // position.
    const bars = [false, true].map((isCovered) => chooseCallBar(shown, isCovered));
    expect([chooseCallScreen(shown), ...bars]).toEqual([page, bar, covered]);
  },
);

// The first three rows have screens to pop, yet `swallow`, `blockNav` or a `lock` on top decides
// instead.
it.each([
  [{ stackLen: 3, swallow: true }, "swallow"],
  [{ stackLen: 3, blockNav: true }, "system"],
  [{ stackLen: 1, topName: "lock" }, "system"],
  [{ stackLen: 1, tab: "groups" }, "pop"],
  [{ tab: "groups" }, "home"],
  [{ isArchiveOpen: true }, "home"],
  [{}, "system"],
] as const)("the back key with %j: %s", (context, outcome) => {
  const home = { swallow: false, blockNav: false, stackLen: 0, tab: "home" } as const;
  expect(resolveBackPress({ ...home, ...context })).toBe(outcome);
});

// With a width of 400, 120 is 30% and needs speed: 900 is enough, 700 is not. 140 is 35% and
// passes even at rest, while speed without distance does nothing.
it.each([
  [120, 900, true],
  [120, 700, false],
  [140, 0, true],
  [0, 2000, false],
])("a swipe over %i of 400 at %i a second", (translation, velocity, isBack) => {
  expect(shouldCompleteSwipeBack(translation, velocity, 400)).toBe(isBack);
});

it("locks at the start once everything is known, and decides once for an identity", () => {
  const known = {
    hasIdentity: true,
    identityReady: true,
    prefsHydrated: true,
    appLockEnabled: true,
    alreadyDecided: false,
  };
  expect(coldLockAction(known)).toBe("lock");
  // The lock is enabled here too, but nothing is decided until the preferences are loaded.
  expect(coldLockAction({ ...known, prefsHydrated: false })).toBe("wait");
  expect(coldLockAction({ ...known, alreadyDecided: true })).toBe("keep");
  expect(coldLockAction({ ...known, hasIdentity: false })).toBe("reset");
});

it("locks on return after the time that was chosen, and when the clock was set back", () => {
  const minute = 60_000;
  // Times are in milliseconds, the limit in minutes: 240,000 have passed of 300,000.
  expect(locksOnReturn(0, 4 * minute, 5)).toBe(false);
  // Exactly the limit already locks.
  expect(locksOnReturn(0, 5 * minute, 5)).toBe(true);
  expect(locksOnReturn(0, 0, 0)).toBe(true);
  // The elapsed time is minus ten minutes, which a bare comparison with the limit would take as
  // too short to lock.
  expect(locksOnReturn(10 * minute, 0, 5)).toBe(true);
});
