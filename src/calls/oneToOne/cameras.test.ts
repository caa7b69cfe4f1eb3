/*
 * Tests the camera code with a made-up react-native-webrtc, moving the app to the background and
 * back. The first test looks at whether the camera is open, the second at what the other phone is
 * told. Both use the one call store, so each ends its call, which also makes followCameras stop
 * watching the app.
 */
import { createRequire } from "node:module";
import { expect, test, vi } from "vitest";
import { moveApp } from "@/platform/appState/index.node";
import type { CallPeer } from "@/platform/webrtc/types";
import { useCall } from "@/store/call";
import { openMedia } from "@/webrtc/callPeer";
import { followCameras, toggleCamera } from "./cameras";

vi.mock("@/platform/webrtc", () => import("@/platform/webrtc/index.native"));

/** Of `react-native-webrtc`: nobody hears of it when another app takes the camera. */
const camera = {
  kind: "video",
  readyState: "live",
  isOpen: true,
  get enabled() {
    return isEnabled;
  },
  set enabled(value: boolean) {
    // Only a change opens or shuts the camera. After another app took it, setting true again does
    // nothing: it needs false, then true.
    if (value !== isEnabled) camera.isOpen = value;
    isEnabled = value;
  },
  addEventListener() {},
};
let isEnabled = true;
const getUserMedia = async () => ({ getAudioTracks: () => [{}], getVideoTracks: () => [camera] });
const require = createRequire(import.meta.url); // as the app loads it
// Has to be in the cache before openMedia runs, or the real native module would be loaded.
require.cache[require.resolve("react-native-webrtc")] = {
  exports: { mediaDevices: { getUserMedia } },
} as unknown as NodeJS.Module;

function leaveForOtherCameraApp() {
  moveApp("background");
  camera.isOpen = false;
  moveApp("active");
}

test("a video call has its camera back after another app had it, unless that is off or the call over", async () => {
  // This channel has no readyState, so nothing is sent in this test.
  const pc = { createDataChannel: () => ({ addEventListener() {} }) };
  const peer = { pc, localStream: await openMedia("video") } as unknown as CallPeer;
  useCall.getState().startOutgoing("ben", "call 1", "video");
  followCameras("call 1", peer);
  useCall.getState().setActivePeer(peer);
  leaveForOtherCameraApp();
  expect(camera.isOpen).toBe(true);
  toggleCamera();
  leaveForOtherCameraApp();
  expect(camera.isOpen).toBe(false);
  toggleCamera();
  expect(camera.isOpen).toBe(true);
  // The store change makes followCameras unsubscribe, so the next return to the app leaves the
  // camera shut.
  useCall.getState().setStatus("ended");
  leaveForOtherCameraApp();
  expect(camera.isOpen).toBe(false);
});

test("who leaves a video call for a moment doesn't stay on the other one's screen", () => {
  const told: string[] = [];
  const channel = { readyState: "open", send: (text: string) => told.push(text) };
  const pc = { createDataChannel: () => ({ ...channel, addEventListener() {} }) };
  const localStream = { getVideoTracks: () => [], getAudioTracks: () => [] };
  useCall.getState().startOutgoing("ben", "call 2", "video");
  followCameras("call 2", { pc, localStream } as unknown as CallPeer);
  moveApp("background");
  moveApp("active");
  useCall.getState().setCameraOff(true);
  moveApp("background");
  moveApp("active");
  // In order: away, back, camera turned off, away, back. The last is "off" too, as coming back
  // doesn't turn on a camera that the user turned off.
  expect(told).toEqual(["off", "on", "off", "off", "off"]);
  useCall.getState().setStatus("ended");
});
