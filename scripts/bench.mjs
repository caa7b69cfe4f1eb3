// Prints how long the costly steps take, beside one X25519 operation of the same run.
import { ensurePackages } from "./setup.mjs";

ensurePackages();
const { createServer, createServerModuleRunner } = await import("vite");
const { alias, define, extensions } = await import("./vite.mjs");
const server = await createServer({
  configFile: false,
  appType: "custom",
  server: { middlewareMode: true, hmr: false, ws: false, watch: null },
  define,
  resolve: { extensions: extensions.forNode, alias },
});
// The runner stays open: suites are loaded when their turn comes.
const { main } = await createServerModuleRunner(server.environments.ssr).import(
  "/scripts/bench/main.ts",
);
await main(process.argv.slice(2));
process.exit(0);
