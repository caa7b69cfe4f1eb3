import { concatBytes, utf8 } from "./encoding";

/**
 * What a picture's file tells beside the picture: where, when and with what it was taken, who has
 * worked on it, and the small pictures and films that cameras hide in it. The picture itself stays as
 * it is, and so does the way it is to be turned.
 */

const ORIENTATION = 0x0112;
const UPRIGHT = 1;

const EXIF = utf8("Exif\0\0");

const viewOf = (bytes: Uint8Array): DataView =>
  new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

const startsWith = (bytes: Uint8Array, text: string, at = 0): boolean =>
  [...text].every((letter, i) => bytes[at + i] === letter.charCodeAt(0));

/** Of notes in the form that cameras write. */
function orientationOf(notes: Uint8Array): number {
  const tiff = startsWith(notes, "Exif") ? notes.subarray(EXIF.length) : notes;
  const view = viewOf(tiff);
  try {
    const isLittle = startsWith(tiff, "II");
    const list = view.getUint32(4, isLittle);
    const count = view.getUint16(list, isLittle);
    for (let i = 0, at = list + 2; i < count; i++, at += 12) {
      if (view.getUint16(at, isLittle) !== ORIENTATION) continue;
      const orientation = view.getUint16(at + 8, isLittle);
      return orientation >= 1 && orientation <= 8 ? orientation : UPRIGHT;
    }
  } catch {} // they end too soon
  return UPRIGHT;
}

/** For formats that hardly ever are: a picture that is to be turned stays as it is. */
function needUpright(notes: Uint8Array): void {
  if (orientationOf(notes) !== UPRIGHT) throw new Error("the picture would lie on its side");
}

/** As the part of a JPEG file that says nothing else. */
const onlyOrientation = (orientation: number): Uint8Array =>
  Uint8Array.of(
    ...[0xff, 0xe1, 0, 34, ...EXIF],
    ...[0x49, 0x49, 0x2a, 0, 8, 0, 0, 0, 1, 0],
    ...[0x12, 0x01, 3, 0, 1, 0, 0, 0, orientation, 0, 0, 0],
    ...[0, 0, 0, 0],
  );

/** A JPEG file's first part without the small picture that may follow it: that one is from before a cut. */
function withoutPreview(part: Uint8Array): Uint8Array {
  const head = Uint8Array.from(part.subarray(0, 18));
  head.set([0, 16], 2);
  head.set([0, 0], 16);
  return head;
}

function cleanJpeg(file: Uint8Array): Uint8Array {
  const view = viewOf(file);
  const kept = [file.subarray(0, 2)];
  for (let at = 2; ; ) {
    if (view.getUint8(at) !== 0xff) throw new Error("not a whole picture");
    const marker = view.getUint8(at + 1);
    if (marker === 0xff) {
      at += 1;
      continue;
    }
    if (marker === 0xd9) {
      kept.push(file.subarray(at, at + 2)); // what follows is another picture, or a film
      return concatBytes(...kept);
    }
    const end = at + 2 + Math.max(2, view.getUint16(at + 2));
    const part = file.subarray(at, end);
    const isOfApp = marker >= 0xe0 && marker <= 0xef;
    const isComment = marker === 0xfe;
    const isNeeded = ["ICC_PROFILE\0", "Adobe"].some((name) => startsWith(part, name, 4));
    if (marker === 0xe1 && startsWith(part, "Exif", 4)) {
      const orientation = orientationOf(part.subarray(4));
      if (orientation !== UPRIGHT) kept.push(onlyOrientation(orientation));
    } else if (startsWith(part, "JFIF\0", 4)) kept.push(withoutPreview(part));
    else if (isNeeded || !(isOfApp || isComment)) kept.push(part);
    at = end;
    if (marker !== 0xda) continue;
    // The picture itself: up to the next marker that isn't part of it.
    const isOfPicture = (next: number) => next === 0 || (next >= 0xd0 && next <= 0xd7);
    at = file.indexOf(0xff, at);
    while (at >= 0 && isOfPicture(view.getUint8(at + 1))) at = file.indexOf(0xff, at + 2);
    if (at < 0) throw new Error("not a whole picture");
    kept.push(file.subarray(end, at));
  }
}

/** Colours, transparency, and the frames of a moving one. */
const PNG_NEEDED = /^(IHDR|PLTE|IDAT|tRNS|cHRM|gAMA|iCCP|sBIT|sRGB|cICP|bKGD|pHYs|acTL|fcTL|fdAT)$/;

function cleanPng(file: Uint8Array): Uint8Array {
  const view = viewOf(file);
  const kept = [file.subarray(0, 8)];
  for (let at = 8; ; ) {
    const end = at + 12 + view.getUint32(at);
    const name = String.fromCharCode(...file.subarray(at + 4, at + 8));
    view.getUint8(end - 1); // all of it is there
    if (name === "IEND") return concatBytes(...kept, file.subarray(at, end));
    if (name === "eXIf") needUpright(file.subarray(at + 8, end - 4));
    if (PNG_NEEDED.test(name)) kept.push(file.subarray(at, end));
    at = end;
  }
}

const WEBP_NEEDED = /^(VP8 |VP8L|VP8X|ALPH|ANIM|ANMF|ICCP)$/;
/** In the first part, which tells what the others are. */
const WEBP_HAS_NOTES = 0b1100;

function cleanWebp(file: Uint8Array): Uint8Array {
  const view = viewOf(file);
  const fileEnd = 8 + view.getUint32(4, true);
  const kept = [file.subarray(0, 12)];
  for (let at = 12; at < fileEnd; ) {
    const name = String.fromCharCode(...file.subarray(at, at + 4));
    const length = view.getUint32(at + 4, true);
    const end = at + 8 + length + (length % 2);
    view.getUint8(at + 7 + length); // all of it is there
    if (name === "EXIF") needUpright(file.subarray(at + 8, end));
    if (WEBP_NEEDED.test(name)) kept.push(file.subarray(at, end));
    at = end;
  }
  const cleaned = concatBytes(...kept);
  viewOf(cleaned).setUint32(4, cleaned.length - 8, true);
  if (startsWith(cleaned, "VP8X", 12)) cleaned[20] = (cleaned[20] ?? 0) & ~WEBP_HAS_NOTES;
  return cleaned;
}

function cleanGif(file: Uint8Array): Uint8Array {
  const view = viewOf(file);
  const tableBytes = (flags: number) => (flags & 0x80 ? 6 << (flags & 7) : 0);
  let at = 13 + tableBytes(view.getUint8(10));
  const kept = [file.subarray(0, at)];
  for (;;) {
    const start = at;
    const kind = view.getUint8(at);
    if (kind === 0x3b) return concatBytes(...kept, file.subarray(at, at + 1));
    if (kind === 0x2c) at += 11 + tableBytes(view.getUint8(at + 9));
    else if (kind === 0x21) at += 2;
    else throw new Error("not a whole picture");
    const label = view.getUint8(start + 1);
    for (let length = view.getUint8(at); length > 0; length = view.getUint8(at)) at += 1 + length;
    at += 1;
    const isOfApp = kind === 0x21 && label === 0xff;
    const isComment = kind === 0x21 && label === 0xfe;
    const isRepeat = ["NETSCAPE", "ANIMEXTS"].some((name) => startsWith(file, name, start + 3));
    if (isRepeat || !(isOfApp || isComment)) kept.push(file.subarray(start, at));
  }
}

/** Null for what isn't a whole JPEG, PNG, WebP or GIF file. */
export function withoutNotes(file: Uint8Array): Uint8Array | null {
  try {
    if (file[0] === 0xff && file[1] === 0xd8) return cleanJpeg(file);
    if (startsWith(file, "\x89PNG\r\n\x1a\n")) return cleanPng(file);
    if (startsWith(file, "RIFF") && startsWith(file, "WEBP", 8)) return cleanWebp(file);
    return startsWith(file, "GIF8") ? cleanGif(file) : null;
  } catch {
    return null;
  }
}
