import { beforeEach, expect, it, vi } from "vitest";
import { APP_VERSION } from "@/config";
import { appState } from "@/platform/appState";
import { postLocalNotification } from "@/runtime/services";
import { compareVersions, isUpdateAvailable, isUpdateRequired, useAppVersion } from "./appVersion";

const post = vi.fn(async () => true);

beforeEach(() => {
  post.mockClear();
  postLocalNotification.register(post);
});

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
  applyAdvertisement({ latestVersion: "99.0.0", minVersion: APP_VERSION });
  expect([isUpdateAvailable(state()), isUpdateRequired(state())]).toEqual([true, false]);
  dismissBanner();
  expect(isUpdateAvailable(state())).toBe(false);
  applyAdvertisement({ latestVersion: "99.0.1", minVersion: "99.0.0" });
  expect([isUpdateAvailable(state()), isUpdateRequired(state())]).toEqual([true, true]);
  applyAdvertisement();
  expect([isUpdateAvailable(state()), isUpdateRequired(state())]).toEqual([false, false]);
});

it("notifies once of each version, and only in the background", async () => {
  const { applyAdvertisement } = useAppVersion.getState();
  const login = async () => {
    applyAdvertisement({ latestVersion: "99.0.0" });
    await vi.waitFor(() => expect(useAppVersion.getState().hydrated).toBe(true));
    await new Promise(setImmediate);
  };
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
