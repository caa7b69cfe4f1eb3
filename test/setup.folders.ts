import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** One folder for all that a run keeps on the disk: its processes are ended too soon to tidy up. */
export default function setup(): () => void {
  const folder = mkdtempSync(join(tmpdir(), "corvane-tests-"));
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
}
