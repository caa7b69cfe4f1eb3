// For use all day: formats, checks layers and types, finds what nobody uses, and runs the tests of all
// that uses what has changed since the last commit. Phones and the built app are for `npm test`.
import { spawn } from "node:child_process";
import { ensureChromium, ensurePackages } from "./setup.mjs";

ensurePackages();
await ensureChromium();

const run = (...args) =>
  new Promise((resolve) => {
    const child = spawn("npx", ["--no-install", ...args], { stdio: "inherit" });
    child.on("close", (code) => resolve(code === 0));
  });

const isTidy = await run("biome", "check", "--write", "--error-on-warnings", ".");
const tests = ["vitest", "run", "--changed", "--reporter=dot", "--project=core", "--project=ui"];
const results = await Promise.all([
  run("node", "scripts/layers.mjs"),
  run("knip"),
  run("tsc", "--noEmit"),
  run(...tests),
]);
process.exit(isTidy && results.every(Boolean) ? 0 : 1);
