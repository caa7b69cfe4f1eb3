/*
 * Checks when a request for the camera ends in the app's settings. The fake phone holds one
 * permission from before the question and another as its answer, and request weighs both.
 */
import { beforeEach, expect, test, vi } from "vitest";

const phone = vi.hoisted(() => ({
  before: { granted: false, canAskAgain: false },
  answer: { granted: false, canAskAgain: false },
  openSettings: vi.fn(async () => {}),
}));
vi.mock("react-native", () => ({
  Linking: { openSettings: phone.openSettings },
  StyleSheet: {},
}));
vi.mock("expo-camera", () => ({
  Camera: {
    getCameraPermissionsAsync: async () => phone.before,
    requestCameraPermissionsAsync: async () => phone.answer,
  },
}));
const { camera } = await import("./index.native");

beforeEach(() => void vi.clearAllMocks());

// After the name come canAskAgain before the question, granted and canAskAgain in the answer, and
// how often the settings open.
test.each([
  ["was allowed only once, and is again", false, true, true, 0],
  ["is refused once more", true, false, false, 0],
  ["can't be asked for any more", false, false, false, 1],
])("the camera %s", async (_, couldAsk, granted, canAskAgain, openings) => {
  phone.before = { granted: false, canAskAgain: couldAsk };
  phone.answer = { granted, canAskAgain };
  expect(await camera.request()).toBe(granted ? "granted" : "denied");
  expect(phone.openSettings).toHaveBeenCalledTimes(openings);
});
