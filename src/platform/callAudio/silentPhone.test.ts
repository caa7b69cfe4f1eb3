/*
 * Runs the real player, recorder and sounds on a fake expo-audio that remembers only whether the
 * latest mode is heard on a silent phone. A file gets into the heard list only if that is so at
 * the moment of its play, so the order in which modes are taken and given back decides what a test
 * sees.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { audioPlayer } from "../audioPlayer/index.native";
import { recorder } from "../recorder/index.native";
import { sounds } from "../sounds/index.native";

/** A phone that is set to silence: it lets be heard what the latest mode allows. */
const phone = vi.hoisted(() => ({ allowsSound: false, heard: [] as string[] }));
vi.mock("react-native", () => ({ NativeModules: {} }));
vi.mock("expo-audio", () => {
  class Player {
    constructor(private readonly file: string) {}
    play() {
      if (phone.allowsSound) phone.heard.push(this.file);
    }
    addListener(_: string, tell: (status: object) => void) {
      // The status comes within the call itself, so that no test has to fire an event later.
      tell({ isLoaded: true, currentTime: 0 });
    }
    removeAllListeners() {}
    setPlaybackRate() {}
    async seekTo() {}
    pause() {}
    remove() {}
    release() {}
  }
  class AudioRecorder {
    uri = null;
    async prepareToRecordAsync() {}
    record() {}
    addListener() {}
    removeAllListeners() {}
    getStatus = () => ({ durationMillis: 1 });
    async stop() {}
    release() {}
  }
  return {
    AudioModule: { AudioRecorder },
    RecordingPresets: {},
    createAudioPlayer: (file: string) => new Player(file),
    async setAudioModeAsync({ playsInSilentMode }: { playsInSilentMode: boolean }) {
      phone.allowsSound = playsInSilentMode;
    },
  };
});

const play = (file: string) =>
  audioPlayer.play(file, { rate: 1, onPosition: () => {}, onEnd: () => {} });

beforeEach(async () => {
  phone.heard = [];
  await sounds.setMode(); // the app does so once
});

test.each<[string, () => Promise<void>]>([
  ["played", async () => (await play("note")).release()],
  ["recorded", async () => (await recorder.start()).discard()],
])("a call doesn't ring aloud after a voice message was %s", async (_, use) => {
  await use();
  // Forgets what the voice message left in the list, so that only the ring could fill it.
  phone.heard = [];
  await (await sounds.load("ring")).start(true);
  expect(phone.heard).toEqual([]);
});

test("the app's first sound doesn't silence a voice message", async () => {
  const note = await play("note");
  await sounds.setMode();
  expect(phone.allowsSound).toBe(true);
  // The resting mode is set within the release: restAudioMode runs down to the fake without a
  // pause, so the flag is already false on the next line.
  note.release();
  expect(phone.allowsSound).toBe(false);
});

test("a voice message is heard, also when the one before ends after its start", async () => {
  const first = await play("first");
  // Not awaited, so that the first is released while the second still starts. If that release
  // brought the resting mode back, the second would play unheard and the list would end at
  // "first".
  const second = play("second");
  first.release();
  await second;
  expect(phone.heard).toEqual(["first", "second"]);
});
