// Fails when the Android bundle uses a global or a method that the phone's JavaScript engine doesn't
// have. In the browser and in Node, where all tests run, it may well be there.
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";

const BUILD = process.env.ANDROID_BUILD ?? "dist/android";
const COMPILERS = {
  darwin: "osx-bin/hermesc",
  linux: "linux64-bin/hermesc",
  win32: "win64-bin/hermesc.exe",
};

/** From the engine, React Native and Expo. */
const ON_THE_PHONE = `
  AbortController AbortSignal Blob DOMException ErrorUtils FileReader FormData Headers Intl
  Promise ReadableStream Request Response TextDecoder TextEncoder TransformStream URL
  URLSearchParams WeakRef WebSocket WritableStream XMLHttpRequest atob cancelAnimationFrame
  clearImmediate clearInterval clearTimeout console fetch nativeFabricUIManager performance
  queueMicrotask requestAnimationFrame requestIdleCallback self setInterval setTimeout
`;
/**
 * Only where a library has made sure that it runs in a browser, or in its own tests. "Node" stands in a
 * part of React Native that the app doesn't use.
 */
const ELSEWHERE = "HTMLElement Image MutationObserver Node WebTransport getComputedStyle jest";

/** The video library also converts, which needs a browser. The app only copies parts of videos. */
const VIDEO_LIBRARY = "Vanilagy"; // stands in each of its modules
const FOR_CONVERTING =
  "AudioBuffer AudioData AudioDecoder MediaStream MediaStreamTrack Worker btoa crypto document";

/** Methods and kinds of `Intl` that are missing though their global exists, each as it is used. */
const MISSING_PARTS = [
  /\.(fromAsync|throwIfAborted|toSorted)\(/,
  /\b(Intl)\.(?!Collator|DateTimeFormat|NumberFormat|getCanonicalLocales)\w+/,
];

const { bundle } = JSON.parse(readFileSync(`${BUILD}/metadata.json`, "utf8")).fileMetadata.android;
const lines = readFileSync(`${BUILD}/${bundle}`, "utf8").split("\n");

/** Where each module begins, and the end of the last one. */
const starts = [
  ...lines.flatMap((text, at) => (text.startsWith("__d(function") ? [at] : [])),
  lines.length,
];
/** The module that a line stands in. Lines are counted from one. */
function moduleAt(line) {
  const next = starts.findIndex((start) => start >= line);
  return lines.slice(starts[next - 1] ?? 0, starts[next]).join("\n");
}

/** The lines of the video library alone, or all others, each in its place. */
function partOf(isVideoLibrary) {
  const isWanted = (start) => moduleAt(start + 1).includes(VIDEO_LIBRARY) === isVideoLibrary;
  const wanted = starts.slice(0, -1).map(isWanted);
  let module = -1;
  return lines.map((text, at) => {
    if (at === starts[module + 1]) module++;
    return (wanted[module] ?? !isVideoLibrary) ? text : "";
  });
}

/** What the compiler warns of. It names each global only where it first stands. */
function missingIn(part, allowed) {
  const source = `${BUILD}/part.js`;
  const bytecode = `${BUILD}/unused.hbc`; // not the null device: the compiler puts a new file there
  writeFileSync(source, part.join("\n"));
  const { status, stderr, error } = spawnSync(
    `node_modules/hermes-compiler/hermesc/${COMPILERS[process.platform]}`,
    ["-O0", "-emit-binary", "-out", bytecode, source],
    { encoding: "utf8", maxBuffer: Number.POSITIVE_INFINITY },
  );
  for (const file of [source, bytecode]) rmSync(file, { force: true });
  if (error) throw error;
  if (status !== 0) throw new Error(`the phone's engine can't read the bundle:\n${stderr}`);

  const used = [...stderr.matchAll(/:(\d+):\d+: warning: the variable "(.+?)" was not declared/g)];
  if (used.length === 0) throw new Error("the compiler names no globals: has its output changed?");
  const known = new Set(`${ON_THE_PHONE} ${ELSEWHERE} ${allowed}`.trim().split(/\s+/));
  return used.map(([, line, name]) => [Number(line), name]).filter(([, name]) => !known.has(name));
}

/** Whoever also names it without using it has looked whether it is there. */
const isLookedFor = (line, name) => new RegExp(`\\b${name}\\b(?![.(])`).test(moduleAt(line));

const missingParts = lines.flatMap((text, at) =>
  MISSING_PARTS.flatMap((part) => {
    const [use, name] = part.exec(text) ?? [];
    return use && !isLookedFor(at + 1, name) ? [[at + 1, use]] : [];
  }),
);
const missing = [
  ...missingIn(partOf(false), ""),
  ...missingIn(partOf(true), `${FOR_CONVERTING} __d`),
  ...missingParts,
];
for (const [line, name] of missing) {
  console.error(`"${name}" doesn't exist on a phone: line ${line} of ${BUILD}/${bundle}`);
}
process.exit(missing.length ? 1 : 0);
