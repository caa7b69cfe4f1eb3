import { readFileSync } from "node:fs";
import * as bunny from "mediabunny";

/**
 * Six seconds from a phone that knows where it was: each has a colour and a whole picture of its own,
 * and a tone. The place, title and comment stand in the file.
 */
export const film = (): Uint8Array => new Uint8Array(readFileSync("test/media/film.mp4"));

export const SECRETS_OF_FILM = ["+45.4642+009.1900/", "Holiday", "at home"];

/** Of those, what still stands in a file. */
export const toldBy = (bytes: Uint8Array): string[] =>
  SECRETS_OF_FILM.filter((secret) => Buffer.from(bytes).includes(secret));

/** The same film again and again, with pictures as large as those of a good camera. */
export async function longFilm(lengthS: number, bytesPerS: number): Promise<Uint8Array> {
  const { EncodedPacket, EncodedPacketSink, EncodedVideoPacketSource } = bunny;
  const source = new bunny.BufferSource(film());
  const input = new bunny.Input({ source, formats: bunny.ALL_FORMATS });
  const track = await input.getPrimaryVideoTrack();
  if (!track) throw new Error("a film without pictures");
  const packets: bunny.EncodedPacket[] = [];
  for await (const packet of new EncodedPacketSink(track).packets()) packets.push(packet);

  const format = new bunny.Mp4OutputFormat({ fastStart: false });
  const output = new bunny.Output({ format, target: new bunny.BufferTarget() });
  const pictures = new EncodedVideoPacketSource("avc");
  output.addVideoTrack(pictures);
  await output.start();
  const decoderConfig = (await track.getDecoderConfig()) ?? undefined;
  const perS = packets.length / 6;
  for (let i = 0; i < lengthS * perS; i++) {
    const { data, type, duration } = packets[i % packets.length] as bunny.EncodedPacket;
    const large = new Uint8Array(Math.max(data.length, bytesPerS / perS));
    large.set(data);
    await pictures.add(new EncodedPacket(large, type, i / perS, duration), { decoderConfig });
  }
  await output.finalize();
  return new Uint8Array(output.target.buffer ?? new ArrayBuffer(0));
}
