/*
 * Opens the built app from a local network and checks the language and the colour of its page. One
 * network and one browser serve the whole file. Pages of one context share their storage, so
 * preferences written through one page decide what the next one shows. `start` waits until the app
 * has drawn a button, while `firstColour` looks at a page whose app code is blocked.
 */
import { type Browser, type BrowserContext, chromium, type Page } from "playwright";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { VAULT_DARK, VAULT_LIGHT } from "@/theme/palettes";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { openContext } from "./context";

vi.mock("@/theme/fonts", () => ({ FONTS: {} })); // Node can't load them

/** The first moment of the built app. */

let network: Network;
let browser: Browser;

beforeAll(async () => {
  network = await startNetwork({ app: { appFolder: "dist/web" } });
  browser = await chromium.launch(chromiumOptions());
});

afterAll(async () => {
  // Either is unset when the setup failed before it; the optional calls keep a second error from
  // hiding the first.
  await browser?.close();
  await network?.stop();
});

async function start(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  await page.goto(network.addresses[0] ?? "");
  await page.getByRole("button").first().waitFor();
  return page;
}

/** What the page shows while the app's code is still on its way: "#rrggbb". */
async function firstColour(context: BrowserContext): Promise<string> {
  const page = await context.newPage();
  await page.route("**/_expo/**", (route) => route.abort());
  await page.goto(network.addresses[0] ?? "");
  const colour = await page.evaluate(() => getComputedStyle(document.documentElement).background);
  await page.close();
  // The computed background begins with its colour: in "rgb(10, 20, 30) none" the first three
  // numbers give "#0a141e". Later numbers, such as those of a position, are cut off.
  const parts = colour.match(/\d+/g)?.slice(0, 3) ?? [];
  return `#${parts.map((part) => Number(part).toString(16).padStart(2, "0")).join("")}`;
}

const storePreferences = (page: Page, preferences: object) =>
  page.evaluate(async (record) => {
    // Hears of success only: a request that fails leaves the test waiting until its time limit.
    const ended = (request: IDBRequest) =>
      new Promise<void>((resolve) => {
        request.onsuccess = () => resolve();
      });
    // Opened without a version, the database is taken as it stands. Its store must be there
    // already, so the app has to have run in this context before.
    const opening = indexedDB.open("corvane");
    await ended(opening);
    const secrets = opening.result.transaction("secrets", "readwrite").objectStore("secrets");
    await ended(secrets.put(record, "orvel.preferences.v1"));
  }, JSON.stringify(preferences));

test("the page has the colour of the user's palette before the app runs", async () => {
  const context = await openContext(browser, { colorScheme: "light", locale: "it-IT" });
  // Nothing is stored yet, and the page is dark although the system asks for light.
  expect(await firstColour(context)).toBe(VAULT_DARK.bg);

  const page = await start(context);
  expect(await page.locator("html").getAttribute("lang")).toBe("it");
  for (const [preferences, colour] of [
    [{ themeDark: false }, VAULT_LIGHT.bg],
    [{ themeAutoMode: true }, VAULT_LIGHT.bg],
    [{}, VAULT_DARK.bg],
  ] as const) {
    // Each round replaces the whole record, so {} tests the default and not what the round before
    // left. The reload then lets the app run with it, which `firstColour` prevents on its own
    // page.
    await storePreferences(page, preferences);
    await page.reload();
    await page.getByRole("button").first().waitFor();
    expect(await firstColour(context)).toBe(colour);
  }
});
