// Fails when the Android bundle uses a global that the phone's JavaScript engine doesn't have. In
// the browser and in Node, where all tests run, it may well be there.
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";

const BUILD = "dist/android";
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
function isForConverting(line, name) {
  if (!FOR_CONVERTING.includes(name)) return false;
  const start = lines.findLastIndex((text, at) => at < line && isStart(text));
  const next = lines.findIndex((text, at) => at > start && isStart(text));
  return lines.slice(start, next).some((text) => text.includes(VIDEO_LIBRARY));
}

const missing = used.filter(
  ([, line, name]) => !known.has(name) && !isForConverting(Number(line), name),
);
for (const [, line, name] of missing) {
  console.error(`"${name}" doesn't exist on a phone: line ${line} of ${BUILD}/${bundle}`);
}
process.exit(missing.length ? 1 : 0);
