/*
 * Puts a fake of the native WebRTC module in place and checks what `webrtc` makes of it. The fake
 * hands out tracks by the permissions in `allowed` and counts them in `open` until their stream is
 * released. So a capture that fails but keeps a track is noticed.
 */
import { createRequire } from "node:module";
import { expect, test, vi } from "vitest";
import { webrtc } from "./index.native";
import { NoCameraError } from "./noCameraError";

const allowed = new Set<string>();
/** What the phone holds for a track, also when it is stopped. */
const open = new Set<object>();

/** The module asks for both, and fails only when it gets neither. */
async function getUserMedia(wanted: Record<string, unknown>) {
  // With only "audio" allowed, a video call gets a stream with one track and no error, so the
  // caller has to see for itself what is missing.
  const kinds = ["audio", "video"].filter((kind) => wanted[kind] && allowed.has(kind));
  if (kinds.length === 0) throw new Error("SecurityError");
  const tracks = kinds.map((kind) => {
    const track = { kind, stop() {} };
    open.add(track);
    return track;
  });
  const of = (kind: string) => () => tracks.filter((track) => track.kind === kind);
  return {
    ...{ getTracks: () => tracks, getAudioTracks: of("audio"), getVideoTracks: of("video") },
    // Stopping a track leaves it in `open`; releasing its stream takes it out.
    release: () => tracks.forEach((track) => void open.delete(track)),
  };
}

const RTCPeerConnection = vi.fn(class {});

/**
 * The module is loaded with `require`, so the fake is put into Node's module cache under the
 * resolved path.
 */
const require = createRequire(import.meta.url); // as the app loads it
require.cache[require.resolve("react-native-webrtc")] = {
  exports: { mediaDevices: { getUserMedia }, RTCPeerConnection },
} as NodeJS.Module;

test.each([
  ["audio video", "opened"],
  ["audio", "no camera"],
  ["video", "no microphone"],
  ["", "no microphone"],
])("with the permissions %j a video call is %s", async (permissions, outcome) => {
  for (const set of [allowed, open]) set.clear();
  for (const kind of permissions.split(" ")) allowed.add(kind);
  const result = await webrtc.capture("video").then(
    () => "opened",
    (error) => (error instanceof NoCameraError ? "no camera" : "no microphone"),
  );
  // An opened call holds two tracks, sound and picture. A refused one must hold none, even if one
  // of the two was granted.
  expect([result, open.size]).toEqual([outcome, outcome === "opened" ? 2 : 0]);
});

test("a call looks for new ways as long as it runs: the phone changes its network", () => {
  webrtc.createPeer({ iceServers: [], iceTransportPolicy: "relay" });
  expect(RTCPeerConnection).toHaveBeenCalledExactlyOnceWith({
    iceServers: [],
    iceTransportPolicy: "relay",
    continualGatheringPolicy: "gather_continually",
  });
});
