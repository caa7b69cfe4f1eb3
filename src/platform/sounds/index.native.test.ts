import { beforeEach, expect, test, vi } from "vitest";

/**
 * Of `expo-audio`: what plays as the user leaves, or as another sound takes over, is paused by the package,
 * and played afterwards.
 */
class Player {
  isHeard = false;
  private isPausedByPackage = false;
  loop = false;
  get playing() {
    return this.isHeard;
  }
  play() {
    this.isHeard = true;
  }
  pause() {
    this.isHeard = false;
  }
  async seekTo() {}
  remove() {
    phone.players.delete(this);
  }
  release() {
    this.isHeard = false;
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

const phone = vi.hoisted(() => ({ players: new Set<Player>(), state: "active" }));
vi.mock("expo-audio", () => ({
  createAudioPlayer() {
    const player = new Player();
    phone.players.add(player);
    return player;
  },
}));
vi.mock("react-native", () => ({
  AppState: {
    get currentState() {
      return phone.state;
    },
  },
}));
const { sounds } = await import("./index.native");

const isHeard = () => [...phone.players].some((player) => player.isHeard);
function leave() {
  phone.state = "background";
  for (const player of phone.players) player.interrupt();
}
function comeBack() {
  phone.state = "active";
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
