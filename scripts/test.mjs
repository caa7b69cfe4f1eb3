// Everything that must hold before a change lands. Works from a fresh clone.
import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ensureChromium, ensurePackages } from "./setup.mjs";

ensurePackages();
await ensureChromium();

const scratch = mkdtempSync(join(tmpdir(), "corvane-test-"));
const total = { passed: 0, failed: 0 };

/** Runs one program; what it prints appears at once when it ends, so that two don't mix. */
function check(name, command, args, env = {}) {
  const started = Date.now();
  return new Promise((resolve) => {
    const child = spawn(command, args, { env: { ...process.env, ...env } });
    let output = "";
    child.stdout.on("data", (data) => (output += data));
    child.stderr.on("data", (data) => (output += data));
    child.on("error", (error) => (output += error.message));
    child.on("close", (code) => {
      const seconds = ((Date.now() - started) / 1000).toFixed(1);
      const passed = code === 0;
      console.log(`\n── ${name}: ${passed ? "ok" : "FAILED"} (${seconds} s)`);
      if (!passed || env.TEST_COUNTS) console.log(output.trimEnd());
      resolve(passed);
    });
  });
}

async function step(name, script) {
  total[(await check(name, "npm", ["run", "--silent", script])) ? "passed" : "failed"]++;
}

async function tests(...projects) {
  const counts = join(scratch, `${projects.join("-")}.json`);
  const args = ["vitest", "run", ...projects.flatMap((project) => ["--project", project])];
  const passed = await check(`tests: ${projects.join(", ")}`, "npx", args, { TEST_COUNTS: counts });
  let found = { passed: 0, failed: 0 };
  try {
    found = JSON.parse(readFileSync(counts, "utf8"));
  } catch {} // it ended before it ran a test
  total.passed += found.passed;
  total.failed += found.failed;
  if (!passed && found.failed === 0) total.failed++; // an error outside the tests
}

await Promise.all([step("lint", "lint"), step("types", "types"), step("web build", "build:web")]);
await step("Android bundle", "build:android");
await tests("core");
await tests("ui");
await tests("phones");
await tests("e2e");

rmSync(scratch, { recursive: true, force: true });
console.log(`\n${total.passed} passed, ${total.failed} failed`);
process.exit(total.failed ? 1 : 0);
