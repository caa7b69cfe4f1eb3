/*
 * Plays calls through the real audio code and the native routing module, with a simulated phone
 * underneath. The fake manager changes the phone's state a timer later than it is called and
 * reports headsets through the device event listener, which makes the audio code move the sound.
 * Tests start calls, plug the headset in and out, and read where the sound is heard. They share
 * one phone object, while the audio module is loaded anew for each.
 */
import { createRequire } from "node:module";
import { beforeEach, expect, test, vi } from "vitest";

/** With a Bluetooth headset, and a manager that looks for it as a call starts. */
const phone = vi.hoisted(() => ({
  hasHeadset: true,
  isScreenKeptOn: null as boolean | null,
  // Replaced by the listener that the routing registers; until then, reports of devices go
  // nowhere.
  tell: (_: object) => {},
  mode: "idle",
  modeBefore: "idle",
  isBluetoothAllowed: false,
  questions: 0,
  answer: async () => "granted",
  byItself: "earpiece",
  forced: null as string | null,
}));
/**
 * A forced route wins over the one that the phone chooses by itself, so a headset is heard only
 * while nothing is forced.
 */
const heardFrom = () => phone.forced ?? phone.byItself;

vi.mock("@/platform/callAudio", () => import("@/platform/callAudio/index.native"));
vi.mock("expo-audio", () => ({
  async setAudioModeAsync({ allowsRecording }: { allowsRecording: boolean }) {
    phone.mode = allowsRecording ? "call" : "idle";
  },
}));
vi.mock("react-native", () => ({
  DeviceEventEmitter: {
    addListener(_: string, tell: (state: object) => void) {
      phone.tell = tell;
      return { remove() {} };
    },
  },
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
/**
 * A headset is found only with the permission, and only when somebody looks. A permission given
 * during a call therefore changes nothing until the manager is started again.
 */
function lookForHeadset(): void {
  const isFound = phone.hasHeadset && phone.isBluetoothAllowed;
  phone.byItself = isFound ? "headset" : "earpiece";
  const devices = ["SPEAKER_PHONE", "EARPIECE", ...(isFound ? ["BLUETOOTH"] : [])];
  phone.tell({ availableAudioDeviceList: JSON.stringify(devices), selectedAudioDevice: "" });
}
/**
 * Waits one timer more, so that a route forced in answer to the report has taken effect before the
 * test goes on.
 */
function connect(hasHeadset: boolean): Promise<void> {
  phone.hasHeadset = hasHeadset;
  lookForHeadset();
  return later();
}
const manager = {
  start: () =>
    void later(() => {
      phone.forced = null;
      phone.isScreenKeptOn = true;
      lookForHeadset();
      // The mode found at the start is what stop brings back. After setCallAudioMode that is
      // "call", not "idle".
      phone.modeBefore = phone.mode;
    }),
  stop: () =>
    void later(() => {
      phone.mode = phone.modeBefore;
    }),
  // False forces the earpiece even over a connected headset; only null leaves the choice to the
  // phone.
  setForceSpeakerphoneOn: (flag: boolean | null) =>
    void later(() => {
      phone.forced = flag === null ? null : flag ? "loudspeaker" : "earpiece";
    }),
  chooseAudioRoute: () => later(),
  // Takes effect at once, while start switches the screen on a timer later and overwrites what was
  // set before.
  setKeepScreenOn(isOn: boolean) {
    phone.isScreenKeptOn = isOn;
  },
};
const require = createRequire(import.meta.url); // as the app loads it
// A plain require isn't caught by vi.mock, so the fake is put into Node's module cache under the
// path that require resolves to.
require.cache[require.resolve("react-native-incall-manager")] = {
  exports: { default: manager },
} as NodeJS.Module;

let audio: typeof import("./audio");
beforeEach(async () => {
  // Timers without a delay run in the order in which they were set, so work left by the last test
  // is done before the phone is reset.
  await later(); // the end of the last call
  vi.restoreAllMocks();
  Object.assign(phone, { isBluetoothAllowed: false, questions: 0, answer: async () => "granted" });
  Object.assign(phone, { hasHeadset: true, isScreenKeptOn: null });
  // The audio module remembers in its own variables whether it has asked for Bluetooth and which
  // headset was last there. A fresh copy makes the next call the first one again.
  vi.resetModules();
  audio = await import("./audio");
});

test("a voice call is heard in a Bluetooth headset, and the first one asks for it", async () => {
  // Keeps the question open until the test answers it, to show that the call is already heard in
  // the earpiece meanwhile.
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

test("a headset takes the sound of a video call, and gives it back to the loudspeaker", async () => {
  const isSpeakerOn = () => audio.useInCallSpeaker.getState().isOn;
  phone.isBluetoothAllowed = true;
  audio.startInCallAudio("video");
  await vi.waitFor(() => expect([heardFrom(), isSpeakerOn()]).toEqual(["headset", false]));
  await connect(false);
  expect([heardFrom(), isSpeakerOn()]).toEqual(["loudspeaker", true]);
  await connect(true); // where a headset fails, it comes and goes
  expect([heardFrom(), isSpeakerOn()]).toEqual(["loudspeaker", true]);
  audio.setInCallSpeaker(false);
  await later();
  expect(heardFrom()).toBe("headset");
  // Six seconds exceed the five within which a returning headset counts as the same one. The
  // second step starts from the mocked time, so the headset leaves at +6 s and returns at +12 s,
  // and takes the sound as a new one.
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 6_000);
  await connect(false);
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 6_000);
  await connect(true);
  expect([heardFrom(), isSpeakerOn()]).toEqual(["headset", false]);
});

test("a voice call returns from the headset to the ear, also where the loudspeaker was on between", async () => {
  phone.isBluetoothAllowed = true;
  audio.startInCallAudio("audio");
  await later();
  expect(heardFrom()).toBe("headset");
  audio.setInCallSpeaker(true);
  // Were the returning headset taken for a new one, it would note the loudspeaker as the place to
  // return to, and the last step would end there instead of at the ear.
  await connect(false); // some phones lose it for a moment then
  await connect(true);
  expect(heardFrom()).toBe("loudspeaker");
  audio.setInCallSpeaker(false);
  await later();
  expect(heardFrom()).toBe("headset");
  await connect(false);
  expect(heardFrom()).toBe("earpiece");
});

test.each([
  ["audio", false],
  ["video", true],
] as const)("in a call with %s the screen stays on: %s", async (media, isOn) => {
  audio.startInCallAudio(media);
  await vi.waitFor(() => expect(phone.isScreenKeptOn).toBe(isOn));
});

test("without the permission a call is heard all the same, and no other call asks", async () => {
  phone.answer = async () => "denied";
  for (const media of ["video", "audio"] as const) {
    audio.startInCallAudio(media);
    // A video call begins on the loudspeaker, so it is switched off for both kinds to end at the
    // earpiece.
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
    // Not awaited yet: it waits for the manager to stop, and the next call begins in that gap.
    // Setting the idle mode without waiting would let the late stop put "call" back.
    const idle = audio.setIdleAudioMode();
    if (hasNext) await audio.setCallAudioMode(true);
    await idle;
    expect(phone.mode).toBe(hasNext ? "call" : "idle");
  }
});
