/*
 * Drives the one shared version store through adverts, dismissals and notifications, with a mock
 * in place of the posting service. What a test leaves in the store, such as its adverts or that it
 * has been hydrated, is still there for the next one, so each test starts with an advert of its
 * own.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { APP_VERSION } from "@/config";
import { setHomeRelay } from "@/net/homeRelay";
import { appState } from "@/platform/appState";
import { postLocalNotification } from "@/runtime/services";
import { compareVersions, isUpdateRequired, updateToTell, useAppVersion } from "./appVersion";

const post = vi.fn(async () => true);

beforeEach(() => {
  post.mockClear();
  postLocalNotification.register(post);
});

// Parts compare as numbers, so 10 beats 9 in the first row. "1.2" and "1.2.3-beta" aren't three
// whole numbers and count as 0.0.0: older than 0.0.1, and equal to 0.0.0.
it.each([
  ["1.10.0", "1.9.9", 1],
  [" 1.2.3 ", "1.2.3", 0],
  ["1.2", "0.0.1", -1],
  ["1.2.3-beta", "0.0.0", 0],
  ["1.2.3", "1.3.0", -1],
])("compares %s with %s", (a, b, sign) => {
  expect(Math.sign(compareVersions(a, b))).toBe(sign);
});

it("tells of a new version by a banner, and of the end of an old one", () => {
  const { applyAdvertisement, dismissBanner } = useAppVersion.getState();
  const state = useAppVersion.getState;
  // A minimum equal to the running version still serves it; only a higher one ends it.
  applyAdvertisement({ latestVersion: "99.0.0", minVersion: APP_VERSION });
  expect(updateToTell(state())).toEqual({ version: "99.0.0", isNeeded: false });
  expect(isUpdateRequired(state())).toBe(false);
  dismissBanner();
  expect(updateToTell(state())).toBeNull();
  applyAdvertisement({ latestVersion: "99.0.1", minVersion: "99.0.0" });
  // The dismissal was for 99.0.0 alone, so 99.0.1 brings the banner back.
  expect(updateToTell(state())).toEqual({ version: "99.0.1", isNeeded: false });
  expect(isUpdateRequired(state())).toBe(true);
  // 1 004 characters, beyond the 40 that are accepted, so it counts as no version at all, just
  // like a missing advert.
  const endless = `${"9".repeat(1_000)}.0.0`;
  for (const nothing of [undefined, { latestVersion: endless, minVersion: endless }]) {
    applyAdvertisement(nothing);
    expect([updateToTell(state()), isUpdateRequired(state())]).toEqual([null, false]);
  }
});

it("lets no relay of one's own lock the user out", async () => {
  const relay = { onion: `${"b".repeat(56)}.onion` };
  // With this relay the minimum lands in relayMinVersion, which can raise the banner but is never
  // read by isUpdateRequired.
  await setHomeRelay({ relay, since: 0, previous: null });
  const { applyAdvertisement, dismissBanner } = useAppVersion.getState();
  applyAdvertisement({ latestVersion: APP_VERSION, minVersion: "98.0.0" });
  expect(isUpdateRequired(useAppVersion.getState())).toBe(false);
  expect(updateToTell(useAppVersion.getState())).toEqual({ version: "98.0.0", isNeeded: true });
  dismissBanner();
  expect(updateToTell(useAppVersion.getState())).toBeNull();
  // The home relay outlives the test, so it is taken away again.
  await setHomeRelay({ relay: null, since: 0, previous: null });
});

it("notifies once of each version, and only in the background", async () => {
  const { applyAdvertisement } = useAppVersion.getState();
  const login = async () => {
    applyAdvertisement({ latestVersion: "99.0.0" });
    // The announcement runs on unawaited. Once the store is hydrated, a turn of the event loop
    // lets the rest of it settle before the mock is looked at.
    await vi.waitFor(() => expect(useAppVersion.getState().hydrated).toBe(true));
    await new Promise(setImmediate);
  };
  // A notice that wasn't posted isn't noted as told, so the same version can still be announced
  // from the background below.
  await login();
  expect(post).not.toHaveBeenCalled();
  vi.spyOn(appState, "current").mockReturnValue("background");
  await login();
  await login();
  expect(post).toHaveBeenCalledTimes(1);
  expect(post).toHaveBeenCalledWith(
    expect.objectContaining({ title: "Corvane", data: { appUpdate: true } }),
  );
});
