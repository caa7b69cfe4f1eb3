/*
 * Runs the native sounds against a fake player that records whether it is heard. Each created
 * player joins the set in `phone` and leaves it on `release`, so the tests can read both what is
 * audible and what still exists. `leave` and `comeBack` act on the players left in that set, as
 * the system does when the user goes and returns.
 */
import { beforeEach, expect, test, vi } from "vitest";

/**
 * Of `expo-audio`: what plays as the user leaves, or as another sound takes over, is paused by the package,
 * and played afterwards.
 */
class Player {
  isHeard = false;
  private isPausedByPackage = false;
  loop = false;
  play() {
    this.isHeard = true;
  }
  /**
   * Leaves `isPausedByPackage` as it is, so a pause after an interruption doesn't keep `goOn` from
   * playing. Leaving the set through `release` does.
   */
  pause() {
    this.isHeard = false;
  }
  tell: (status: object) => void = () => {};
  addListener(_: string, tell: (status: object) => void) {
    this.tell = tell;
  }
  removeAllListeners() {}
  remove() {}
  release() {
    phone.players.delete(this);
  }
  interrupt() {
    this.isPausedByPackage = this.isHeard;
    this.isHeard = false;
  }
  goOn() {
    this.isHeard ||= this.isPausedByPackage;
    this.isPausedByPackage = false;
  }
}

/**
 * Hoisted because `vi.mock` moves above the other code. `Player` isn't, but it is needed only once
 * a test creates one.
 */
const phone = vi.hoisted(() => ({ players: new Set<Player>() }));
vi.mock("expo-audio", () => ({
  createAudioPlayer() {
    const player = new Player();
    phone.players.add(player);
    return player;
  },
}));
vi.mock("react-native", () => ({ NativeModules: {} }));
const { sounds } = await import("./index.native");

const isHeard = () => [...phone.players].some((player) => player.isHeard);
function leave() {
  for (const player of phone.players) player.interrupt();
}
function comeBack() {
  for (const player of phone.players) player.goOn();
}

beforeEach(() => phone.players.clear());

test("a call that ends while the user is away doesn't ring on the return", async () => {
  const ringing = await sounds.load("call.mp3");
  await ringing.start(true);
  leave();
  comeBack();
  expect(isHeard()).toBe(true); // it rings still
  leave();
  await ringing.stop();
  comeBack();
  expect(isHeard()).toBe(false);
  await ringing.start(true);
  expect(isHeard()).toBe(true);
});

test("what the caller hears until the answer isn't heard again after the call, which has taken its place", async () => {
  const ringback = await sounds.load("ringback.mp3");
  await ringback.start(true);
  for (const player of phone.players) player.interrupt();
  await ringback.stop();
  for (const player of phone.players) player.goOn();
  expect(isHeard()).toBe(false);
});

test("headphones find nothing to play once a sound has been heard", async () => {
  const sound = await sounds.load("sent.mp3");
  await sound.start(false);
  // Stopping deletes the player from the set while it is walked, which a `Set` allows.
  for (const player of phone.players) player.tell({ didJustFinish: true });
  expect(phone.players.size).toBe(0);
  await sound.start(false);
  expect(isHeard()).toBe(true);
});
