// Opens a working app from a fresh clone: npm start. With hot reload: npm run dev.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { ensurePackages } from "./setup.mjs";
import { alias, extensions } from "./vite.mjs";

const WEB = "dist/web";
const STAMP = `${WEB}/.sources`;
const PORTS = [4010, 4011];
const DEV_SERVER_PORT = 8081;
/** At its start. */
const DEV_SERVERS_LAST_WORDS = "Logs for your project";
const DEV_SERVER_STARTS_MS = 20_000;
const dev = process.argv.includes("--dev");

/** Changes with every file that the app is built from. */
function sourcesStamp() {
  const hash = createHash("sha256");
  const add = (path) => {
    const info = statSync(path, { throwIfNoEntry: false });
    if (info?.isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name));
    else if (info) hash.update(`${path}\0${info.size}\0${info.mtimeMs}\n`);
  };
  [
    "src",
    "assets",
    "public",
    "index.ts",
    "app.json",
    "metro.config.js",
    "package-lock.json",
  ].forEach(add);
  return hash.digest("hex");
}

function buildIfChanged() {
  const stamp = sourcesStamp();
  if (existsSync(STAMP) && readFileSync(STAMP, "utf8") === stamp) return;
  console.log("Building the app …");
  const { status } = spawnSync("npm", ["run", "--silent", "build:web"], { stdio: "inherit" });
  if (status !== 0) throw new Error("the build failed");
  writeFileSync(STAMP, stamp);
}

/** Ends once the server has named its own address, from which no relay can be reached. */
async function startDevServer() {
  const args = ["start", "--web", "--port", String(DEV_SERVER_PORT), "--host", "localhost"];
  const env = { ...process.env, EXPO_OFFLINE: "1", BROWSER: "none" };
  // Without a terminal it doesn't offer ways to open the app that lead to no relay.
  const stdio = ["ignore", "pipe", "inherit"];
  const server = spawn(process.execPath, ["node_modules/expo/bin/cli", ...args], { env, stdio });
  server.stdout.pipe(process.stdout);
  server.on("exit", () => process.exit(1));
  process.on("exit", () => server.kill());
  const hasStarted = new Promise((resolve) => {
    server.stdout.on("data", (data) => String(data).includes(DEV_SERVERS_LAST_WORDS) && resolve());
  });
  await Promise.race([hasStarted, pause(DEV_SERVER_STARTS_MS)]);
}

async function main() {
  ensurePackages();
  const { runnerImport } = await import("vite");
  const { module } = await runnerImport("./relay/main.ts", {
    configFile: false,
    resolve: { alias, extensions: extensions.forNode },
  });
  const app = dev ? { devServerPort: DEV_SERVER_PORT } : { appFolder: WEB };
  const stop = await module.startAll({ ...app, ports: PORTS }); // first, as a port may be taken
  if (!dev) buildIfChanged();
  for (const signal of ["SIGINT", "SIGTERM"]) {
    process.once(signal, async () => {
      await stop();
      process.exit(0);
    });
  }
  if (dev) await startDevServer();
  console.log(
    `\nCorvane runs at\n${PORTS.map((port) => `  http://localhost:${port}/`).join("\n")}`,
  );
  console.log("Each address is a phone of its own. Ctrl-C stops everything.");
}

main().catch((error) => {
  console.error(`\n${error.message}`);
  process.exit(1);
});
