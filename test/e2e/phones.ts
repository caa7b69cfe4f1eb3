/*
 * Registers the hooks that start and stop a network and a browser around a test file, and hands
 * back functions that open phones on it, which work only once beforeAll has run.
 */
import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright";
import { afterAll, beforeAll } from "vitest";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { openContext } from "./context";

/** Serves the built app until the test file ends: each address is a phone of its own. */
export function servePhones(count: number) {
  let network: Network;
  let browser: Browser;
  const problems: string[] = [];
  beforeAll(async () => {
    const ports = Array<number>(count).fill(0);
    network = await startNetwork({ app: { appFolder: "dist/web" }, ports });
    browser = await chromium.launch(chromiumOptions());
  });
  afterAll(async () => {
    await browser?.close();
    await network?.stop();
  });
  return {
    /** Errors that no page has caught. */
    problems,
    // A function, because the network doesn't exist yet when servePhones returns.
    relay: () => network.official,
    openPhone: async (index: number, options?: BrowserContextOptions): Promise<Page> => {
      const viewport = { width: 412, height: 915 };
      const context = await openContext(browser, { viewport, ...options });
      const page = await context.newPage();
      // Listens before the app is loaded, so errors during its start are gathered too.
      page.on("pageerror", (error) => problems.push(error.message));
      await page.goto(network.addresses[index] ?? "");
      return page;
    },
  };
}
