import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Page } from "playwright";
import { type Network, startNetwork } from "../../relay/network";
import { reachInside } from "../../test/e2e/inside";
import { takeIdentity } from "../../test/e2e/steps";
import { chromiumOptions, ensureChromium } from "../setup.mjs";

/** Fine as a phone's screen: on a coarse one the browser paints each message as a layer of its own. */
const PHONE = { viewport: { width: 412, height: 915 }, deviceScaleFactor: 2.625 };
/** So many times slower than this computer's processor is that of a cheap phone. */
export const SLOWER = 4;

export interface BuiltPhone {
  context: BrowserContext;
  page: Page;
  address: string;
  orvelId: string;
}

type Open = (name: string) => Promise<BuiltPhone>;

/**
 * Runs the built app in Chromium; each phone that is opened has an identity, and a browser profile on
 * the disk: in a private window the app would be compiled anew at each start.
 */
export async function inBuiltApp<T>(work: (open: Open) => Promise<T>): Promise<T> {
  await ensureChromium();
  execFileSync("npm", ["run", "--silent", "build:web"], { stdio: "ignore" });
  const network: Network = await startNetwork({ app: { appFolder: "dist/web" }, ports: [0, 0] });
  const folder = mkdtempSync(join(tmpdir(), "corvane-browsers-"));
  const contexts: BrowserContext[] = [];
  const addresses = [...network.addresses];
  try {
    return await work(async (name) => {
      const address = addresses.shift() ?? "";
      const options = { ...chromiumOptions(), ...PHONE };
      const context = await chromium.launchPersistentContext(join(folder, name), options);
      contexts.push(context);
      await reachInside(context);
      const page = await context.newPage();
      await page.goto(address);
      return { context, page, address, orvelId: await takeIdentity(page, name) };
    });
  } finally {
    await Promise.all(contexts.map((context) => context.close()));
    await network.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Until the page is closed, or the rate is 1. */
export async function slowDown(page: Page, rate = SLOWER): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send("Emulation.setCPUThrottlingRate", { rate });
}
