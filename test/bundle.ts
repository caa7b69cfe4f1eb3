import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { resolve } from "node:path";
import { build } from "vite";
import { alias, define, extensions } from "../scripts/vite.mjs";

/** Bundles code that runs in a thread of its own. Returns the file, and what removes it again. */
export async function bundleForThread(entry: string): Promise<{ file: string; remove(): void }> {
  const parent = resolve("node_modules/.threads");
  mkdirSync(parent, { recursive: true });
  const outDir = mkdtempSync(`${parent}/run-`);
  await build({
    configFile: false,
    logLevel: "error",
    define,
    resolve: { extensions: extensions.forNode, alias },
    ssr: { noExternal: true },
    build: {
      ssr: true,
      outDir,
      emptyOutDir: true,
      sourcemap: true,
      minify: false,
      rolldownOptions: { input: { thread: entry } },
    },
  });
  return {
    file: `${outDir}/thread.mjs`,
    remove: () => rmSync(outDir, { recursive: true, force: true }),
  };
}
