// Everything that must hold before a change lands. Works from a fresh clone.
import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ensureChromium, ensurePackages } from "./setup.mjs";

ensurePackages();
await ensureChromium();

const scratch = mkdtempSync(join(tmpdir(), "corvane-test-"));
const total = { passed: 0, failed: 0, unsteady: [], failures: [] };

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
      if (!passed || env.TEST_OUTCOME) console.log(output.trimEnd());
      resolve(passed);
    });
  });
}

async function step(name, script) {
  const passed = await check(name, "npm", ["run", "--silent", script]);
  total[passed ? "passed" : "failed"]++;
  if (!passed) total.failures.push(name);
}

async function tests(...projects) {
  const outcome = join(scratch, `${projects.join("-")}.json`);
  const args = ["vitest", "run", ...projects.flatMap((project) => ["--project", project])];
  const passed = await check(`tests: ${projects.join(", ")}`, "npx", args, {
    TEST_OUTCOME: outcome,
  });
  let found = { passed: 0, failed: 0, unsteady: [], failures: [] };
  try {
    found = JSON.parse(readFileSync(outcome, "utf8"));
  } catch {} // it ended before it ran a test
  total.passed += found.passed;
  total.failed += found.failed;
  total.unsteady.push(...found.unsteady);
  total.failures.push(...found.failures);
  if (!passed && found.failed === 0) {
    total.failed++;
    total.failures.push(`an error outside the tests: ${projects.join(", ")}`);
  }
}

// Side by side they keep the cores busy: builds take few of them, and phones mostly wait. Two
// crowds of browsers, though, are too much for most machines.
const webBuild = step("web build", "build:web");
const screens = tests("core").then(() => tests("ui"));
await Promise.all([
  step("lint", "lint"),
  step("types", "types"),
  webBuild.then(() => step("Android bundle", "build:android")).then(() => tests("android")),
  tests("phones"),
  Promise.all([screens, webBuild]).then(() => tests("e2e")),
]);

rmSync(scratch, { recursive: true, force: true });
if (total.unsteady.length > 0) console.log("\nPassed only at the second try:");
for (const text of total.unsteady) console.log(`  ${text}`);
if (total.failures.length > 0) console.log("\nFailed:");
for (const failure of total.failures) console.log(`  ${failure}`);
console.log(`\n${total.passed} passed, ${total.failed} failed`);
process.exit(total.failed ? 1 : 0);
