import { createRequire } from "node:module";
import { beforeEach, expect, test, vi } from "vitest";

/** With a Bluetooth headset, and a manager that looks for it as a call starts. */
const phone = vi.hoisted(() => ({
  mode: "idle",
  modeBefore: "idle",
  isBluetoothAllowed: false,
  questions: 0,
  answer: async () => "granted",
  byItself: "earpiece",
  forced: null as string | null,
}));
const heardFrom = () => phone.forced ?? phone.byItself;

vi.mock("@/platform/callAudio", () => import("@/platform/callAudio/index.native"));
vi.mock("expo-audio", () => ({
  async setAudioModeAsync({ allowsRecording }: { allowsRecording: boolean }) {
    phone.mode = allowsRecording ? "call" : "idle";
  },
}));
vi.mock("react-native", () => ({
  NativeModules: { InCallManager: {} },
  Platform: { Version: 31 },
  PermissionsAndroid: {
    PERMISSIONS: {},
    RESULTS: { GRANTED: "granted" },
    check: async () => phone.isBluetoothAllowed,
    async request() {
      phone.questions++;
      const answer = await phone.answer();
      phone.isBluetoothAllowed = answer === "granted";
      return answer;
    },
  },
}));

/** The manager's native side works in turn, and later than it is called. */
const later = (work = () => {}) =>
  new Promise<void>((resolve) => setTimeout(() => resolve(work())));
const manager = {
  start: ({ media }: { media: string }) =>
    void later(() => {
      const place = media === "video" ? "loudspeaker" : "earpiece";
      phone.byItself = phone.isBluetoothAllowed ? "headset" : place;
      phone.forced = null;
      phone.modeBefore = phone.mode;
    }),
  stop: () =>
    void later(() => {
      phone.mode = phone.modeBefore;
    }),
  setForceSpeakerphoneOn: (flag: boolean | null) =>
    void later(() => {
      phone.forced = flag === null ? null : flag ? "loudspeaker" : "earpiece";
    }),
  chooseAudioRoute: () => later(),
};
const require = createRequire(import.meta.url); // as the app loads it
require.cache[require.resolve("react-native-incall-manager")] = {
  exports: { default: manager },
} as NodeJS.Module;

let audio: typeof import("./audio");
beforeEach(async () => {
  await later(); // the end of the last call
  Object.assign(phone, { isBluetoothAllowed: false, questions: 0, answer: async () => "granted" });
  vi.resetModules();
  audio = await import("./audio");
});

test("a voice call is heard in a Bluetooth headset, and the first one asks for it", async () => {
  let allow = (_: string) => {};
  phone.answer = () => new Promise((resolve) => (allow = resolve));
  audio.startInCallAudio();
  await later();
  expect([phone.questions, heardFrom()]).toEqual([1, "earpiece"]);
  allow("granted");
  await vi.waitFor(() => expect(heardFrom()).toBe("headset"));
  audio.setInCallSpeaker(true);
  await later();
  expect(heardFrom()).toBe("loudspeaker");
  audio.setInCallSpeaker(false);
  await later();
  expect(heardFrom()).toBe("headset");
});

test("a video call begins on the loudspeaker, whatever the answer", async () => {
  audio.startInCallAudio("video");
  await vi.waitFor(() => expect(phone.byItself).toBe("headset"));
  await later();
  expect(heardFrom()).toBe("loudspeaker");
});

test("without the permission a call is heard all the same, and no other call asks", async () => {
  phone.answer = async () => "denied";
  for (const media of ["video", "audio"] as const) {
    audio.startInCallAudio(media);
    audio.setInCallSpeaker(false);
    await later();
    expect([phone.questions, heardFrom()]).toEqual([1, "earpiece"]);
    audio.stopInCallAudio();
  }
});

test("the phone is back in its own audio mode after a call, unless the next one has begun", async () => {
  for (const hasNext of [true, false]) {
    await audio.setCallAudioMode(true);
    audio.startInCallAudio();
    await later();
    audio.stopInCallAudio();
    const idle = audio.setIdleAudioMode();
    if (hasNext) await audio.setCallAudioMode(true);
    await idle;
    expect(phone.mode).toBe(hasNext ? "call" : "idle");
  }
});
