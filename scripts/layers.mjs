// Whether each module imports only from its own layer and from those below.
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, posix } from "node:path";

/** From the top. A call upwards is a hook: see `src/runtime/hook.ts`. */
const LAYERS = [
  "App",
  "start",
  "shell",
  "screens",
  "calls",
  "notifications",
  "webrtc",
  "components",
  "sound",
  "i18n",
  "theme",
  "socket",
  "store",
  "api",
  "web3",
  "db",
  "net",
  "crypto",
  "platform",
  "runtime",
  "config",
  "utils",
  "wordlist256",
  "types",
];

/** Modules that belong to their folder, but stand in another one's layer, and why. */
const EXCEPTIONS = [
  { module: "crypto/prekeys", layer: "db", why: "publishes only keys that the database has" },
  { module: "crypto/prekeySecrets", layer: "db", why: "saves them there" },
  { module: "crypto/media", layer: "net", why: "what it seals travels by way of a relay" },
  { module: "crypto/backup", layer: "net", why: "is sealed as media are" },
  { module: "crypto/ratchetCodec", layer: "platform", why: "the phone's module reads these bytes" },
  { module: "platform/pickers", layer: "crypto", why: "gives each picked file a random id" },
  { module: "platform/videoTrim", layer: "crypto", why: "puts its copies among the picked files" },
  { module: "runtime/capabilities", layer: "platform", why: "they depend on where the app runs" },
  { module: "utils/secureStore", layer: "platform", why: "wraps the phone's store for everybody" },
  { module: "utils/mediaPaths", layer: "net", why: "finds the files behind references to media" },
];

const SOURCE = join(import.meta.dirname, "../src");
/**
 * Catches `from "x"`, `import "x"` and `import("x")`, and captures the path between the quotes.
 */
const IMPORT = /\b(?:from|import)\s*\(?\s*["']([^"']+)["']/g;

/**
 * Gives the position in LAYERS, where 0 is the top. An exception wins over the folder's name. The
 * added slashes make it match whole path parts: "crypto/media/sealedFiles" falls under
 * "crypto/media", but "crypto/mediaList" would not.
 */
function layerOf(path) {
  const module = path.replace(/\.\w+$/, "");
  const exception = EXCEPTIONS.find((one) => `${module}/`.startsWith(`${one.module}/`));
  const name = exception?.layer ?? module.split("/")[0];
  const layer = LAYERS.indexOf(name);
  // A new folder in `src` has to be given a place in LAYERS first; until then the check stops
  // here.
  if (layer < 0) throw new Error(`src/${name} stands in no layer of scripts/layers.mjs`);
  return layer;
}

/**
 * Turns an import into a path below `src`: "@/db/local" becomes "db/local", and "./vault" in
 * "crypto/ratchet.ts" becomes "crypto/vault". Packages and files outside `src` give null and
 * aren't checked.
 */
function targetOf(path, specifier) {
  if (specifier.startsWith("@/")) return specifier.slice(2);
  if (!specifier.startsWith(".")) return null; // a package
  const target = posix.join(dirname(path), specifier);
  return target.startsWith("..") ? null : target;
}

const isModule = (path) => /\.tsx?$/.test(path) && !/\.test\.tsx?$/.test(path);
/**
 * A smaller position means a higher layer. "db" is 15 and "crypto" 17, so a crypto module that
 * imports "@/db/local" is reported, while "crypto/prekeys" counts as "db" and may do so. Imports
 * within one layer pass.
 */
const upward = readdirSync(SOURCE, { recursive: true, encoding: "utf8" })
  .filter(isModule)
  .flatMap((path) =>
    [...readFileSync(join(SOURCE, path), "utf8").matchAll(IMPORT)]
      .map(([, specifier]) => targetOf(path, specifier))
      .filter((target) => target && layerOf(target) < layerOf(path))
      .map((target) => `src/${path} imports from above: src/${target}`),
  );

for (const line of upward) console.error(line);
// Exits only after the whole list is printed, with 1 if it has any line, so that `check.mjs` fails
// too.
process.exit(upward.length > 0 ? 1 : 0);
