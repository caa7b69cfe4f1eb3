/*
 * Plays sounds in the browser, with one audio element for each load. `load` waits until the
 * element can play to its end, then wraps it in a player that rewinds and reuses it for every
 * start.
 */
import { guarded } from "../faults";
import type { SoundFile, SoundPlayer, Sounds } from "./types";

const address = (file: SoundFile) => (typeof file === "object" ? file.uri : String(file));

async function loaded(file: SoundFile): Promise<HTMLAudioElement> {
  const audio = new Audio(address(file));
  await new Promise<void>((resolve, reject) => {
    audio.oncanplaythrough = () => resolve();
    audio.onerror = () => reject(new Error(`no sound at ${address(file)}`));
  });
  return audio;
}

function playerOf(audio: HTMLAudioElement): SoundPlayer {
  return {
    async start(loops) {
      audio.currentTime = 0;
      audio.loop = loops;
      await audio.play();
    },
    async stop() {
      audio.pause();
      audio.loop = false;
      // Pausing alone would keep the position.
      audio.currentTime = 0;
    },
  };
}

export const sounds: Sounds = {
  setMode: async () => {}, // the browser has none
  load: (file) => guarded("sounds", "load", async () => playerOf(await loaded(file))),
};
