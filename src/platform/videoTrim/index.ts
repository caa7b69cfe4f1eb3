import type { EncodedPacket, EncodedPacketSink, Input, InputTrack } from "mediabunny";
import { guarded } from "../faults";
import { files } from "../files";
import { placeForPicked } from "../pickers/picked";
import { readInBlocks } from "./readInBlocks";
import { writeInPieces } from "./writeInPieces";

/**
 * Copies parts of videos, without decoding them. Nothing else gets into the copy: no place, no
 * title, and no scene from outside the part. The original stays as it is.
 */

interface VideoPart {
  startS: number;
  endS: number;
}

const WHOLE: VideoPart = { startS: 0, endS: Number.POSITIVE_INFINITY };

const UNREAD = { metadataOnly: true };

/** Large, and needed by few. */
const load = () => import("mediabunny");

async function withVideo<T>(uri: string, work: (input: Input) => Promise<T>): Promise<T> {
  const { ALL_FORMATS, CustomSource, Input } = await load();
  const { exists, size } = await files.info(uri);
  if (!exists) throw new Error("file_not_found");
  const source = new CustomSource({ getSize: () => size, read: readInBlocks(uri) });
  const input = new Input({ source, formats: ALL_FORMATS });
  try {
    return await work(input);
  } finally {
    input.dispose();
  }
}

export const videoDurationS = (uri: string): Promise<number> =>
  guarded("videoTrim", "duration", () =>
    withVideo(uri, async (input) => {
      const duration = (await input.getDurationFromMetadata()) ?? (await input.computeDuration());
      if (!(duration > 0) || !(await input.getPrimaryVideoTrack())) throw new Error("not_a_video");
      return duration;
    }),
  );

/** The last whole picture up to a moment, and the first one from it on. */
async function wholePicturesAround(
  pictures: EncodedPacketSink,
  atS: number,
): Promise<{ before: EncodedPacket | null; next: EncodedPacket | null }> {
  const before = await pictures.getKeyPacket(atS, UNREAD);
  if (!before) return { before, next: await pictures.getFirstKeyPacket(UNREAD) };
  const isThere = before.timestamp >= atS;
  return { before, next: isThere ? before : await pictures.getNextKeyPacket(before, UNREAD) };
}

/** Where a copy can begin, at about a moment. */
export interface Beginnings {
  /** Null: the film has no whole picture up to there. */
  beforeS: number | null;
  /** Null: none follows. */
  nextS: number | null;
}

export const beginningsAround = (uri: string, atS: number): Promise<Beginnings> =>
  guarded("videoTrim", "beginnings", () =>
    withVideo(uri, async (input) => {
      const { EncodedPacketSink } = await load();
      const video = await input.getPrimaryVideoTrack();
      if (!video) throw new Error("not_a_video");
      const { before, next } = await wholePicturesAround(new EncodedPacketSink(video), atS);
      return { beforeS: before?.timestamp ?? null, nextS: next?.timestamp ?? null };
    }),
  );

/** Known without reading them, while the copy is held in memory until it is whole. */
async function takesMoreThan(
  maxBytes: number,
  pictures: EncodedPacketSink,
  first: EncodedPacket,
  endS: number,
): Promise<boolean> {
  let bytes = 0;
  let picture: EncodedPacket | null = first;
  while (picture && picture.timestamp < endS && bytes <= maxBytes) {
    bytes += picture.byteLength;
    picture = await pictures.getNextPacket(picture, UNREAD);
  }
  return bytes > maxBytes;
}

/**
 * Gives a new file. Fails when nothing would be seen or heard of the part, with "file_too_large" when it
 * takes more than `maxBytes`, or once `signal` says so.
 */
export const cutVideo = (
  uri: string,
  { startS, endS }: VideoPart,
  signal?: AbortSignal,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<string> =>
  guarded("videoTrim", "cut", () =>
    withVideo(uri, async (input) => {
      const { Conversion, EncodedPacketSink, Mp4OutputFormat, Output, StreamTarget } = await load();
      const video = await input.getPrimaryVideoTrack();
      const pictures = video && new EncodedPacketSink(video);
      // A player needs a whole picture first; from an earlier one, scenes that were cut away would come along.
      const first = pictures && (await wholePicturesAround(pictures, startS)).next;
      if (!first || first.timestamp >= endS) throw new Error("no_picture_in_part");
      if (await takesMoreThan(maxBytes, pictures, first, endS)) throw new Error("file_too_large");

      const copy = placeForPicked(".mp4");
      const file = writeInPieces(copy);
      const output = new Output({
        format: new Mp4OutputFormat({ fastStart: "in-memory" }),
        target: new StreamTarget(file.stream),
      });
      const conversion = await Conversion.init({
        input,
        output,
        tracks: "primary",
        trim: { start: first.timestamp, end: endS },
        tags: {}, // else title and place are copied
        copy: {
          mode: "forced",
          boundaryPolicy: "shrink",
          shiftTolerance: Number.POSITIVE_INFINITY,
        },
        showWarnings: false,
      });
      const isCopied = (track: InputTrack | null) =>
        !track || conversion.utilizedTracks.includes(track);
      if (!isCopied(video) || !isCopied(await input.getPrimaryAudioTrack())) {
        throw new Error("unknown_video_format");
      }
      const stop = () => void conversion.cancel();
      signal?.addEventListener("abort", stop);
      try {
        if (!signal?.aborted) await conversion.execute();
        if (signal?.aborted) throw new Error("cancelled");
        return copy;
      } catch (error) {
        await file.discard();
        throw error;
      } finally {
        signal?.removeEventListener("abort", stop);
      }
    }),
  );

/** A copy of the whole video that tells neither where nor with what it was taken. */
export const stripVideoMetadata = (uri: string): Promise<string> => cutVideo(uri, WHOLE);
