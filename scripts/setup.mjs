// What the other scripts need first. Uses Node alone, since a fresh clone has nothing else.
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const INSTALLED = "node_modules/.package-lock.json";

function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: "inherit", ...options });
  if (error) throw error;
  if (status !== 0) throw new Error(`"${command} ${args.join(" ")}" failed`);
}

const packagesIn = (lockFile) => JSON.parse(readFileSync(lockFile, "utf8")).packages;

/** Goes by what the lock file says: Git writes it anew at every turn. */
function areInstalled() {
  if (!existsSync(INSTALLED)) return false;
  const installed = packagesIn(INSTALLED);
  return Object.entries(packagesIn("package-lock.json")).every(([path, { version, optional }]) => {
    const isThisProject = path === "";
    return isThisProject || (installed[path] ? installed[path].version === version : optional);
  });
}

/** Installs the packages, unless those of the present lock file are there. */
export function ensurePackages() {
  process.chdir(root);
  const [major, minor] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    throw new Error(`Node ${process.versions.node} is too old: 20.19 or newer is needed`);
  }
  if (areInstalled()) return;
  console.log("Installing packages …");
  // Not the hundreds of lines that warn of packages made for a newer Node.
  const quiet = ["--no-audit", "--no-fund", "--loglevel=error"];
  run("npm", ["ci", ...quiet], { shell: process.platform === "win32" });
}

function onPath(name) {
  try {
    const finder = process.platform === "win32" ? "where" : "which";
    return execFileSync(finder, [name], { stdio: ["ignore", "pipe", "ignore"] })
      .toString()
      .split("\n")[0]
      .trim();
  } catch {
    return undefined;
  }
}

const findChromium = () =>
  process.env.CHROMIUM ??
  ["chromium", "chromium-browser", "google-chrome"].map(onPath).find(Boolean);

/** For Playwright. Without a path it takes the browser that its own installer has left. */
export const chromiumOptions = () => ({
  executablePath: findChromium(),
  args: process.getuid?.() === 0 ? ["--no-sandbox"] : [], // it refuses to run for root else
});

/** The browser that tests drive: from CHROMIUM, PATH, or installed now. */
export async function ensureChromium() {
  let path = findChromium();
  if (!path && process.getuid?.() === 0 && onPath("apt-get")) {
    console.log("Installing Chromium …");
    run("apt-get", ["update", "-qq"]);
    run("apt-get", ["install", "-y", "-qq", "chromium"]);
    path = findChromium();
  }
  if (!path) {
    const { chromium } = await import("playwright");
    path = chromium.executablePath();
    if (!existsSync(path)) run("npx", ["playwright", "install", "chromium"]);
  }
  process.env.CHROMIUM = path;
}
