import type { Browser, BrowserContext, BrowserContextOptions } from "playwright";
import { PATIENCE_MS } from "../patience.mjs";

/** Waits as long as all tests do: on a busy machine the app takes more than half a minute to start. */
export async function openContext(
  browser: Browser,
  options?: BrowserContextOptions,
): Promise<BrowserContext> {
  const context = await browser.newContext(options);
  context.setDefaultTimeout(PATIENCE_MS);
  return context;
}
