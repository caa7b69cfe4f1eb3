import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";

const PREFIX = "corvane-tests-";

/** One folder for all that a run keeps on the disk: its processes are ended too soon to tidy up. */
export default function setup(): (() => void) | undefined {
  // Each project of the run calls this. Chromium doesn't start in a folder with a long path.
  if (basename(tmpdir()).startsWith(PREFIX)) return;
  const folder = mkdtempSync(join(tmpdir(), PREFIX));
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
}
