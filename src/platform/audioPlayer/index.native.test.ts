/*
 * Runs the native audio player on a fake expo-audio whose players record whether they are still
 * heard. `begin` starts a file and hands out the fake, through which a test sends the status
 * reports of a phone.
 */
import { expect, test, vi } from "vitest";
import { audioPlayer } from "./index.native";

type Status = Partial<Record<"currentTime" | "didJustFinish" | "error" | "isLoaded", unknown>>;

/** As the phone's: whoever is only removed plays on. */
class Player {
  isHeard = false;
  tell: (status: Status) => void = () => {};
  addListener(_: string, listener: (status: Status) => void) {
    this.tell = listener;
  }
  removeAllListeners() {
    this.tell = () => {};
  }
  play() {
    this.isHeard = true;
  }
  pause() {
    this.isHeard = false;
  }
  /**
   * Leaves `isHeard` as it is, so a release that did no more than this would fail the tests.
   */
  remove() {}
  release() {
    this.isHeard = false;
  }
  setPlaybackRate() {}
}

const players = vi.hoisted((): Player[] => []);
vi.mock("expo-audio", () => ({
  setAudioModeAsync: async () => {},
  createAudioPlayer() {
    const player = new Player();
    players.push(player);
    return player;
  },
}));

async function begin() {
  const [onPosition, onEnd] = [vi.fn(), vi.fn()];
  // Not awaited, because `play` settles only after a status that the test has yet to send.
  const playing = audioPlayer.play("file:///note.m4a", { rate: 1, onPosition, onEnd });
  await vi.waitFor(() => expect(players.at(-1)?.isHeard).toBe(true));
  // The promise travels inside an object; returned bare, it would hold up whoever awaits `begin`.
  return { player: players.pop() as Player, playing, onPosition, onEnd };
}

test("a released sound is heard no more", async () => {
  const { player, playing, onPosition, onEnd } = await begin();
  // 0.5 s arrives as 500 ms, and this first loaded status also lets `playing` resolve.
  player.tell({ isLoaded: true, currentTime: 0.5, error: null });
  expect(onPosition).toHaveBeenLastCalledWith(500);
  (await playing).release();
  expect(player.isHeard).toBe(false);
  player.tell({ isLoaded: true, didJustFinish: true });
  expect(onEnd).not.toHaveBeenCalled();
});

test("a file that can't be played fails, and one that breaks off ends", async () => {
  const damaged = await begin();
  damaged.player.tell({ isLoaded: false, error: "Source error" });
  await expect(damaged.playing).rejects.toThrow("Source error");
  expect(damaged.player.isHeard).toBe(false);
  expect(damaged.onEnd).not.toHaveBeenCalled();

  const cut = await begin();
  cut.player.tell({ isLoaded: true, currentTime: 0 });
  await cut.playing;
  // After a loaded status the same error counts as the end, since `playing` can't reject any more.
  cut.player.tell({ isLoaded: false, error: "Source error" });
  expect(cut.onEnd).toHaveBeenCalledOnce();
});
