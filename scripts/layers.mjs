// Whether each module imports only from its own layer and from those below.
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, posix } from "node:path";

/** From the top. A call upwards is a hook: see `src/runtime/hook.ts`. */
const LAYERS = [
  ["App"],
  ["start"],
  ["shell"],
  ["screens"],
  ["calls"],
  ["notifications"],
  ["webrtc"],
  ["components", "theme", "i18n", "sound"],
  ["socket"],
  ["store", "api"],
  ["crypto", "db", "net", "platform", "runtime", "types", "utils", "web3", "config", "wordlist256"],
];

const SOURCE = join(import.meta.dirname, "../src");
const IMPORT = /\b(?:from|import)\s*\(?\s*["']([^"']+)["']/g;

const nameOf = (path) => path.split("/")[0].replace(/\.\w+$/, "");

function layerOf(path) {
  const layer = LAYERS.findIndex((names) => names.includes(nameOf(path)));
  if (layer < 0) throw new Error(`src/${nameOf(path)} stands in no layer of scripts/layers.mjs`);
  return layer;
}

function targetOf(path, specifier) {
  if (specifier.startsWith("@/")) return specifier.slice(2);
  if (!specifier.startsWith(".")) return null; // a package
  const target = posix.join(dirname(path), specifier);
  return target.startsWith("..") ? null : target;
}

const isModule = (path) => /\.tsx?$/.test(path) && !/\.test\.tsx?$/.test(path);
const upward = readdirSync(SOURCE, { recursive: true, encoding: "utf8" })
  .filter(isModule)
  .flatMap((path) =>
    [...readFileSync(join(SOURCE, path), "utf8").matchAll(IMPORT)]
      .map(([, specifier]) => targetOf(path, specifier))
      .filter((target) => target && layerOf(target) < layerOf(path))
      .map((target) => `src/${path} imports from above: src/${target}`),
  );

for (const line of upward) console.error(line);
process.exit(upward.length > 0 ? 1 : 0);
