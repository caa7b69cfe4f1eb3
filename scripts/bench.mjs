// Prints how long the costly steps take, beside one X25519 operation of the same run.
import { ensurePackages } from "./setup.mjs";

ensurePackages();
const { runnerImport } = await import("vite");
const { resolve } = await import("node:path");
const { module } = await runnerImport("./scripts/bench/main.ts", {
  configFile: false,
  define: { __DEV__: "true" },
  resolve: {
    extensions: [".node.ts", ".web.ts", ".ts", ".mjs", ".js", ".json"],
    alias: [
      { find: /^react-native$/, replacement: "react-native-web" },
      { find: /^@\//, replacement: `${resolve("src")}/` },
    ],
  },
});
await module.main(process.argv.slice(2));
process.exit(0);
