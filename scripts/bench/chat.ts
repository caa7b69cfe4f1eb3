import { execFileSync } from "node:child_process";
import { chromium, type Page } from "playwright";
import { startNetwork } from "../../relay/network";
import { reachInside } from "../../test/e2e/inside";
import { acceptRequest, addFirstContact, message, takeIdentity, write } from "../../test/e2e/steps";
import { chromiumOptions, ensureChromium } from "../setup.mjs";
import { framesDuring } from "./frames";
import { benchLongChat } from "./longChat";
import { type BenchResult, medianMicros, middleOf } from "./measure";

const PHONE = { width: 412, height: 915 };
const EXCHANGES = 20;
const CUT_TEXTS = 5;
/** Nobody writes two texts faster, and the one before is on its way by then. */
const NEXT_TEXT_MS = 400;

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

/** From the key that sends a text to the first frame with it; without what the test itself needs. */
async function ownTextMs(page: Page, text: string): Promise<number> {
  await page.getByLabel("Campo de mensaje").fill(text);
  await page.evaluate((wanted) => {
    const isThere = () =>
      [...document.querySelectorAll("[data-testid=message]")].some((message) =>
        message.textContent?.startsWith(wanted),
      );
    const time = async () => {
      const start = performance.now();
      while (!isThere()) await new Promise(requestAnimationFrame);
      return performance.now() - start;
    };
    const scope = globalThis as unknown as { shownMs: Promise<number> };
    scope.shownMs = new Promise((resolve) => {
      addEventListener("keydown", () => resolve(time()), { capture: true, once: true });
    });
  }, text);
  await page.keyboard.press("Enter");
  const ms = await page.evaluate(
    () => (globalThis as unknown as { shownMs: Promise<number> }).shownMs,
  );
  await page.waitForTimeout(NEXT_TEXT_MS);
  return ms;
}

/** Two phones in Chromium, with the chat that they have with each other on screen. */
export async function benchChat(): Promise<BenchResult[]> {
  await ensureChromium();
  execFileSync("npm", ["run", "--silent", "build:web"], { stdio: "ignore" });
  const network = await startNetwork({ app: { appFolder: "dist/web" }, ports: [0, 0] });
  const browser = await chromium.launch(chromiumOptions());
  try {
    const open = async (port: number, name: string) => {
      const context = await browser.newContext({ viewport: PHONE });
      await reachInside(context);
      const page = await context.newPage();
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
    const results = await benchTalk(anna, ben);
    await anna.getByRole("button", { name: "Back", exact: true }).click();
    return [...results, ...(await benchLongChat(anna))];
  } finally {
    await browser.close();
    await network.stop();
  }
}

async function benchTalk(anna: Page, ben: Page): Promise<BenchResult[]> {
  const shown: number[] = [];
  const cut: number[] = [];
  for (let i = 0; i < EXCHANGES; i++) shown.push(await ownTextMs(anna, `Mine ${i}.`));
  await anna.context().setOffline(true);
  // Few: after 5 s the app says that there is no network, over everything else.
  for (let i = 0; i < CUT_TEXTS; i++) cut.push(await ownTextMs(anna, `Kept ${i}.`));
  await anna.context().setOffline(false);
  await message(ben, `Kept ${CUT_TEXTS - 1}.`).waitFor();

  await Promise.all([watchTasks(anna), watchTasks(ben)]);
  const blockedMs: number[] = [];
  const exchange = await medianMicros(async (i) => {
    await write(anna, `Ping ${i}`);
    await message(ben, `Ping ${i}`).waitFor();
    await write(ben, `Pong ${i}`);
    await message(anna, `Pong ${i}`).waitFor();
    blockedMs.push(Math.max(await longestTask(anna), await longestTask(ben)));
  }, EXCHANGES);
  const receiving = await framesDuring(anna, async () => {
    for (let i = 0; i < EXCHANGES; i++) await write(ben, `News ${i}.`);
    await message(anna, `News ${EXCHANGES - 1}.`).waitFor();
  });
  const ms = (name: string, time: number) => ({ name, micros: time * 1000 });
  return [
    ms("an own text, from the key to the screen (aim: 50 ms)", middleOf(shown)),
    ms("the same without a network (aim: 50 ms)", middleOf(cut)),
    { name: "a text and its answer, each on both screens", micros: exchange },
    // What the app itself does shows in every exchange, a busy machine only in some.
    ms("the longest task in every exchange (0: none over 50 ms)", Math.min(...blockedMs)),
    ms("a frame while texts arrive (aim: 17 ms)", middleOf(receiving)),
  ];
}
