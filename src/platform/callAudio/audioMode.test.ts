/*
 * With no native manager, the real call audio runs on a mocked expo-audio, and the test counts the
 * modes that reach it: one while the call lasts, two more after it.
 */
import { setAudioModeAsync } from "expo-audio";
import { expect, it, vi } from "vitest";
import { sounds } from "../sounds/index.native";
import { callAudio } from "./index.native";

vi.mock("expo-audio", () => ({ setAudioModeAsync: vi.fn(async () => {}) }));
vi.mock("react-native", () => ({ NativeModules: {} }));

it("lets no other sound change the audio mode of a call", async () => {
  await callAudio.setCallMode(true);
  await sounds.setMode();
  expect(setAudioModeAsync).toHaveBeenCalledTimes(1);
  await callAudio.setIdleMode();
  await sounds.setMode();
  expect(setAudioModeAsync).toHaveBeenCalledTimes(3);
});
