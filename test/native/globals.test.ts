/*
 * Runs `scripts/phone-globals.mjs` in a process of its own on a tiny bundle, and judges it by its
 * exit status and error output. The cases share one build directory, and each overwrites `app.js`
 * there.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";

const build = mkdtempSync(join(tmpdir(), "globals-"));
afterAll(() => rmSync(build, { recursive: true }));
writeFileSync(
  join(build, "metadata.json"),
  JSON.stringify({ fileMetadata: { android: { bundle: "app.js" } } }),
);

test.each([
  ["crypto.randomUUID()", 1],
  ["performance.now()", 0],
])("a screen with %s ends the check of the bundle with %i", (use, status) => {
  // The first module uses `crypto` in both cases, so status 0 in the second shows that it is let
  // through.
  const modules = ["/* by Vanilagy */ crypto.subtle", `fetch(${use})`];
  const bundle = modules.map((code) => `__d(function () { "use strict"; return ${code}; });`);
  writeFileSync(join(build, "app.js"), bundle.join("\n"));
  const env = { ...process.env, ANDROID_BUILD: build };
  const check = spawnSync(process.execPath, ["scripts/phone-globals.mjs"], { env });
  expect([check.status, String(check.stderr).includes("crypto")]).toEqual([status, status === 1]);
});
