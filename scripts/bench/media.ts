/*
 * Times the media work on large files: sealing a file, opening it again and cutting a piece out of
 * a film. Each result comes as a pair, the time that the work took and the longest gap between two
 * ticks of a timer that runs beside it. The order matters, because opening reads the file that
 * sealing has just written, with the same key and nonce.
 */
import { openFile, sealFile } from "@/crypto/media/sealedFiles";
import { nacl } from "@/crypto/primitives";
import { files } from "@/platform/files";
import { cutVideo } from "@/platform/videoTrim";
import { longFilm } from "../../test/media/film";
import type { BenchResult } from "./measure";

/** The largest file that can be sent. */
const FILE_BYTES = 50 * (1 << 20);

/** Of 200 MB. */
const FILM = { lengthS: 133, bytesPerS: 1_500_000 };
/**
 * 90 of the film's 133 seconds, so the cut has something to drop at both ends.
 */
const PART = { startS: 20, endS: 110 };

/** How long the work takes, and for how long at most nothing else gets its turn. */
async function measure(name: string, work: () => Promise<unknown>): Promise<BenchResult[]> {
  let longest = 0;
  let last = performance.now();
  // Without a delay the timer fires as often as the event loop lets it. A tick that comes 80 ms
  // after the last one means that something held the thread for about that long.
  const clock = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  });
  const start = performance.now();
  await work();
  const took = performance.now() - start;
  clearInterval(clock);
  return [
    { name, micros: took * 1000 },
    { name: "  the longest that the thread was busy", micros: longest * 1000 },
  ];
}

export async function benchMedia(): Promise<BenchResult[]> {
  const [plain, sealed, opened] = ["plain", "sealed", "opened"].map(
    (name) => `${files.cacheDirectory}bench/${name}`,
  ) as [string, string, string];
  const fileKey = { key: nacl.randomBytes(32), nonce: nacl.randomBytes(24) };
  await files.writeBytes(plain, new Uint8Array(FILE_BYTES));
  const film = `${files.cacheDirectory}bench/film.mp4`;
  await files.writeBytes(film, await longFilm(FILM.lengthS, FILM.bytesPerS));
  const results = [
    ...(await measure("encrypt a file of 50 MiB", () => sealFile(plain, sealed, fileKey))),
    ...(await measure("decrypt it", () => openFile(sealed, opened, fileKey))),
    ...(await measure("cut 90 s out of a video of 200 MB (aim: busy for 100 ms)", async () =>
      files.remove(await cutVideo(film, PART)),
    )),
  ];
  // The test files, the sealed copy and the film share this folder, so one removal takes them
  // together. The cut piece has already been removed inside its own measurement.
  await files.remove(`${files.cacheDirectory}bench`);
  return results;
}
