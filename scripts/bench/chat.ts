import { execFileSync } from "node:child_process";
import { chromium, type Page } from "playwright";
import { startNetwork } from "../../relay/network";
import { acceptRequest, addFirstContact, message, takeIdentity, write } from "../../test/e2e/steps";
import { chromiumOptions, ensureChromium } from "../setup.mjs";
import { type BenchResult, medianMicros } from "./measure";

const PHONE = { width: 412, height: 915 };
const EXCHANGES = 20;

/** Notes the tasks that block the page for more than 50 ms. */
const watchTasks = (page: Page) =>
  page.evaluate(() => {
    const scope = globalThis as unknown as { blockedMs: number[] };
    scope.blockedMs = [];
    new PerformanceObserver((list) => {
      scope.blockedMs.push(...list.getEntries().map(({ duration }) => duration));
    }).observe({ type: "longtask" });
  });

/** Since the last call. */
const longestTask = (page: Page) =>
  page.evaluate(() => {
    const scope = globalThis as unknown as { blockedMs: number[] };
    return Math.max(0, ...scope.blockedMs.splice(0));
  });

/** Two phones in Chromium, with the chat that they have with each other on screen. */
export async function benchChat(): Promise<BenchResult[]> {
  await ensureChromium();
  execFileSync("npm", ["run", "--silent", "build:web"], { stdio: "ignore" });
  const network = await startNetwork({ app: { appFolder: "dist/web" }, ports: [0, 0] });
  const browser = await chromium.launch(chromiumOptions());
  try {
    const open = async (port: number, name: string) => {
      const page = await (await browser.newContext({ viewport: PHONE })).newPage();
      await page.goto(network.addresses[port] ?? "");
      return { page, orvelId: await takeIdentity(page, name) };
    };
    const [{ page: anna }, { page: ben, orvelId: benId }] = [
      await open(0, "Anna"),
      await open(1, "Ben"),
    ];
    await addFirstContact(anna, benId);
    await write(anna, "Hello Ben");
    await acceptRequest(ben, "Hello Ben");

    const shown = await medianMicros(async (i) => {
      await write(anna, `Mine ${i}`);
      await message(anna, `Mine ${i}`).waitFor();
    }, EXCHANGES);
    await Promise.all([watchTasks(anna), watchTasks(ben)]);
    const blockedMs: number[] = [];
    const exchange = await medianMicros(async (i) => {
      await write(anna, `Ping ${i}`);
      await message(ben, `Ping ${i}`).waitFor();
      await write(ben, `Pong ${i}`);
      await message(anna, `Pong ${i}`).waitFor();
      blockedMs.push(Math.max(await longestTask(anna), await longestTask(ben)));
    }, EXCHANGES);
    // What the app itself does shows in every exchange, a busy machine only in some.
    const blocked = Math.min(...blockedMs);
    return [
      { name: "an own text, from the key to the screen", micros: shown },
      { name: "a text and its answer, each on both screens", micros: exchange },
      { name: "the longest task in every exchange (0: none over 50 ms)", micros: blocked * 1000 },
    ];
  } finally {
    await browser.close();
    await network.stop();
  }
}
