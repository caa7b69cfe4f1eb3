// Fails when the Android bundle uses a global or a method that the phone's JavaScript engine doesn't
// have. In the browser and in Node, where all tests run, it may well be there.
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";

const BUILD = process.env.ANDROID_BUILD ?? "dist/android";
/** Only the warnings are wanted. Not the null device: the compiler puts a new file in its place. */
const BYTECODE = `${BUILD}/unused.hbc`;
const COMPILERS = {
  darwin: "osx-bin/hermesc",
  linux: "linux64-bin/hermesc",
  win32: "win64-bin/hermesc.exe",
};

/** From the engine, React Native and Expo. */
const ON_THE_PHONE = `
  AbortSignal Blob DOMException ErrorUtils FileReader FormData Headers Intl Promise ReadableStream
  Request Response TextDecoder TextEncoder TransformStream URL URLSearchParams WeakRef WebSocket
  WritableStream XMLHttpRequest atob cancelAnimationFrame clearImmediate clearInterval clearTimeout fetch
  nativeFabricUIManager performance requestAnimationFrame requestIdleCallback setInterval setTimeout
`;
/** Only where a library has made sure that it runs in a browser, or in its own tests. */
const ELSEWHERE = "HTMLElement Image MutationObserver WebTransport getComputedStyle jest";

/** The video library also converts, which needs a browser. The app only copies parts of videos. */
const VIDEO_LIBRARY = "Vanilagy"; // stands in each of its modules
const FOR_CONVERTING =
  "AudioBuffer AudioData AudioDecoder MediaStream MediaStreamTrack Worker btoa crypto".split(" ");

/** Methods and kinds of `Intl` that are missing though their global exists, each as it is used. */
const MISSING_PARTS = [
  /\.(fromAsync|throwIfAborted|toReversed|toSorted|toSpliced|withResolvers)\(/,
  /\b(?:Map|Object)\.(groupBy)\(/,
  /\b(Intl)\.(?!Collator|DateTimeFormat|NumberFormat|getCanonicalLocales)\w+/,
];

const known = new Set(`${ON_THE_PHONE} ${ELSEWHERE}`.trim().split(/\s+/));

const { bundle } = JSON.parse(readFileSync(`${BUILD}/metadata.json`, "utf8")).fileMetadata.android;
const { status, stderr, error } = spawnSync(
  `node_modules/hermes-compiler/hermesc/${COMPILERS[process.platform]}`,
  ["-O0", "-emit-binary", "-out", BYTECODE, `${BUILD}/${bundle}`],
  { encoding: "utf8", maxBuffer: Number.POSITIVE_INFINITY },
);
rmSync(BYTECODE, { force: true });
if (error) throw error;
if (status !== 0) throw new Error(`the phone's engine can't read the bundle:\n${stderr}`);

const used = [...stderr.matchAll(/:(\d+):\d+: warning: the variable "(.+?)" was not declared/g)];
if (used.length === 0) throw new Error("the compiler names no globals: has its output changed?");

const lines = readFileSync(`${BUILD}/${bundle}`, "utf8").split("\n");
const isStart = (line) => line.startsWith("__d(function");
/** The module that a line stands in. Lines are counted from one. */
function moduleAt(line) {
  const start = lines.findLastIndex((text, at) => at < line && isStart(text));
  const next = lines.findIndex((text, at) => at > start && isStart(text));
  return lines.slice(start, next).join("\n");
}

const isForConverting = (line, name) =>
  FOR_CONVERTING.includes(name) && moduleAt(line).includes(VIDEO_LIBRARY);

/** Whoever also names it without using it has looked whether it is there. */
const isLookedFor = (line, name) => new RegExp(`\\b${name}\\b(?![.(])`).test(moduleAt(line));

const missingGlobals = used
  .map(([, line, name]) => [Number(line), name])
  .filter(([line, name]) => !known.has(name) && !isForConverting(line, name));
const missingParts = lines.flatMap((text, at) =>
  MISSING_PARTS.flatMap((part) => {
    const [use, name] = part.exec(text) ?? [];
    return use && !isLookedFor(at + 1, name) ? [[at + 1, use]] : [];
  }),
);
const missing = [...missingGlobals, ...missingParts];
for (const [line, name] of missing) {
  console.error(`"${name}" doesn't exist on a phone: line ${line} of ${BUILD}/${bundle}`);
}
process.exit(missing.length ? 1 : 0);
