import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";

/** Bundles code that runs in a thread of its own. Returns the file, and what removes it again. */
export async function bundleForThread(entry: string): Promise<{ file: string; remove(): void }> {
  const parent = resolve("node_modules/.threads");
  mkdirSync(parent, { recursive: true });
  const outDir = mkdtempSync(`${parent}/run-`);
  await build({
    configFile: false,
    logLevel: "error",
    define: { __DEV__: "true", "process.env.EXPO_OS": '"web"' },
    resolve: {
      extensions: [".node.ts", ".web.ts", ".ts", ".mjs", ".js", ".json"],
      alias: [
        { find: /^react-native$/, replacement: "react-native-web" },
        { find: /^@\//, replacement: fileURLToPath(new URL("../src/", import.meta.url)) },
      ],
    },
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
