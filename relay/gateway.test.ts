/*
 * Runs a gateway over a temporary folder and checks over real HTTP that a file is answered with
 * 304 while its etag still matches, and in full once it has changed.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createGateway } from "./gateway";

test("a browser gets the app's files once, and anew when they have changed", async () => {
  const appFolder = mkdtempSync(join(tmpdir(), "corvane-app-"));
  const gateway = createGateway(() => undefined, { appFolder });
  onTestFinished(async () => {
    await gateway.stop();
    rmSync(appFolder, { recursive: true });
  });
  const address = `http://127.0.0.1:${await gateway.listen(0)}/app.js`;
  const write = (script: string) => writeFileSync(join(appFolder, "app.js"), script);
  const ask = (known = "") => fetch(address, { headers: { "if-none-match": known } });

  write("1");
  const known = (await ask()).headers.get("etag") ?? "";
  expect((await ask(known)).status).toBe(304);
  // Longer than "1", so the etag, made of size and mtime, differs even when both writes get the
  // same mtime.
  write("two");
  expect(await (await ask(known)).text()).toBe("two");
});
