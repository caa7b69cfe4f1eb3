import { beforeEach, expect, test, vi } from "vitest";
import type { SoundFile } from "@/platform/sounds/types";

const system = vi.hoisted(() => ({ reduceMotion: async () => false }));
const stage = vi.hoisted(() => ({ log: [] as string[], load: async () => {} }));
vi.mock("react-native", () => ({
  AccessibilityInfo: { isReduceMotionEnabled: () => system.reduceMotion() },
}));
vi.mock("@/platform/haptics", () => ({
  haptics: {
    impact: (strength: string) => stage.log.push(strength),
    success: () => stage.log.push("success"),
  },
}));
vi.mock("@/platform/sounds", () => ({
  sounds: {
    setMode: async () => {},
    async load(file: SoundFile) {
      const name = String(file).match(/(\w+)\.mp3/)?.[1];
      stage.log.push(`load ${name}`);
      await stage.load();
      return {
        start: async (loops: boolean) => void stage.log.push(`${loops ? "loop" : "play"} ${name}`),
        stop: async () => void stage.log.push(`stop ${name}`),
      };
    },
  },
}));

let SoundFX: typeof import("./soundFX").SoundFX;
beforeEach(async () => {
  // The players live in the module's own maps, so without a fresh import a later test would find
  // files loaded by an earlier one.
  vi.resetModules();
  ({ SoundFX } = await import("./soundFX"));
  stage.log.length = 0;
  stage.load = async () => {};
  system.reduceMotion = async () => false;
});

test("the ringing loops until the call is connected", async () => {
  await SoundFX.callIncoming();
  await SoundFX.callConnected();
  expect(stage.log).toEqual([
    ...["heavy", "load call_incoming", "loop call_incoming"],
    ...["light", "stop call_incoming", "load call_connected", "play call_connected"],
  ]);
});

test("a file is loaded once, and again after a failure", async () => {
  stage.load = () => Promise.reject(new Error("no file"));
  await SoundFX.msgSent();
  stage.load = async () => {};
  // Both uses find no player and share one load. With the failed one that makes two loads, but
  // three plays, since a first load that fails isn't retried within the same use.
  await Promise.all([SoundFX.msgSent(), SoundFX.msgSent()]);
  await SoundFX.msgSent();
  expect(stage.log.filter((entry) => entry.startsWith("load"))).toHaveLength(2);
  expect(stage.log.filter((entry) => entry.startsWith("play"))).toHaveLength(3);
});

test("with reduced motion there is only the cue for the hand", async () => {
  system.reduceMotion = async () => true;
  await SoundFX.msgReceived();
  expect(stage.log).toEqual(["success"]);
});

test.each(["loads", "reads the setting"])(
  "no ringing after a stop while it still %s",
  async (when) => {
    let go = () => {};
    const held = new Promise<void>((resolve) => {
      go = resolve;
    });
    if (when === "loads") stage.load = () => held;
    else system.reduceMotion = () => held.then(() => false);
    const ringing = SoundFX.callIncoming();
    // A timer turn lets the pending promises run, so the use is already waiting at the held step
    // when stopAll silences it.
    await new Promise((resolve) => setTimeout(resolve));
    await SoundFX.stopAll();
    go();
    await ringing;
    expect(stage.log.join()).not.toContain("loop");
  },
);
