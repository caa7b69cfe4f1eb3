import { beforeAll, expect, test } from "vitest";
import type { stopInCallAudio } from "@/calls/audio";
import type { reachRelayFor } from "@/calls/reachRelay";
import type { audioPlayer } from "@/platform/audioPlayer";
import type { callAudio } from "@/platform/callAudio";
import type { acquireRecording, finishRecording } from "@/screens/media/voice/recordingLock";
import type { SoundFX } from "@/sound/soundFX";
import { until } from "../phones/until";
import { expo } from "./expo";
import { createHearing } from "./hearing";
import type { AndroidApp } from "./phone";
import { shows, startOnline } from "./started";

/** A phone whose screen goes dark after half a minute, unless something keeps it on. */

const phone = createHearing();
const window = { isKeptOn: false };
let isMusicHeard = true;
let app: AndroidApp;
const options = { rate: 1, onPosition: () => {}, onEnd: () => {} };

beforeAll(async () => {
  app = await startOnline();
  Object.assign(app.modules.InCallManager as object, {
    setKeepScreenOn(isOn: boolean) {
      window.isKeptOn = isOn;
    },
    async requestAudioFocusJS() {
      isMusicHeard = false;
    },
    async abandonAudioFocusJS() {
      isMusicHeard = true;
    },
  });
  await shows(app, "Generate my identity");
});

/** Android pauses an app whose screen is dark. */
function passHalfAMinute(): void {
  if (!window.isKeptOn) phone.move(app, "background");
}

test("a voice note is recorded to its end, without the music of other apps", async () => {
  const recording = await app.inApp<typeof acquireRecording>("acquireRecording")();
  passHalfAMinute();
  expect(phone.isInFront()).toBe(true);
  expect(isMusicHeard).toBe(false);
  await app.inApp<typeof finishRecording>("finishRecording")(recording);
  expect(isMusicHeard).toBe(true);
  expect(window.isKeptOn).toBe(false);
});

test("a voice note is heard to its end, also on a silent phone", async () => {
  phone.silence();
  const { play } = app.inApp<typeof audioPlayer>("audioPlayer");
  const { msgSent } = app.inApp<typeof SoundFX>("SoundFX");
  const note = await play("file:///note.m4a", options);
  await msgSent();
  passHalfAMinute();
  expect(phone.heard()).toContain("page: file:///note.m4a");
  note.release();
  expect(window.isKeptOn).toBe(false);
  await msgSent();
  await until(() => phone.players.size === 0); // headphones find nothing to play
});

test("a recording that a call ends gives the music back once the call is over", async () => {
  const calls = app.inApp<typeof callAudio>("callAudio");
  const recording = await app.inApp<typeof acquireRecording>("acquireRecording")();
  await calls.setCallMode(true);
  await app.inApp<typeof finishRecording>("finishRecording")(recording);
  expect(isMusicHeard).toBe(false); // the call needs the same silence
  await calls.setIdleMode();
  expect([isMusicHeard, window.isKeptOn]).toEqual([true, false]);
});

test("a call that waits for Tor finds the app in front, where the microphone opens", async () => {
  void app.inApp<typeof reachRelayFor>("reachRelayFor")("a call");
  passHalfAMinute();
  expect(phone.isInFront()).toBe(true);
  app.inApp<typeof stopInCallAudio>("stopInCallAudio")(); // the user hangs up
  expect(window.isKeptOn).toBe(false);
});

test("the screen may go dark again after a voice note that can't begin", async () => {
  Object.assign(expo.modules.ExpoAudio as object, {
    async setAudioModeAsync() {
      throw new Error("not now");
    },
  });
  const { play } = app.inApp<typeof audioPlayer>("audioPlayer");
  await expect(play("file:///note.m4a", options)).rejects.toThrow();
  expect(window.isKeptOn).toBe(false);
});
