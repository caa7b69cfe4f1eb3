import type { Page } from "playwright";
import { acceptRequest, addFirstContact, message, write } from "../../test/e2e/steps";
import { inBuiltApp } from "./builtApp";
import { framesDuring } from "./frames";
import { benchLongChat } from "./longChat";
import { type BenchResult, feltOf, medianMicros } from "./measure";
import { benchTyping } from "./typing";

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
  await page.getByLabel("Message field").fill(text);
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
export const benchChat = (): Promise<BenchResult[]> =>
  inBuiltApp(async (open) => {
    const [anna, ben] = [await open("Anna"), await open("Ben")];
    await addFirstContact(anna.page, ben.orvelId);
    await write(anna.page, "Hello Ben");
    await acceptRequest(ben.page, "Hello Ben");
    const results = await benchTalk(anna.page, ben.page);
    await anna.page.getByRole("button", { name: "Back", exact: true }).click();
    results.push(...(await benchLongChat(anna.page)));
    return [...results, ...(await benchTyping(anna, ben))];
  });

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
    ...feltOf("an own text, from the key to the screen", shown, ["50 ms"]),
    ...feltOf("the same without a network", cut, ["50 ms"]),
    { name: "a text and its answer, each on both screens", micros: exchange },
    // What the app itself does shows in every exchange, a busy machine only in some.
    ms("the longest task in every exchange (0: none over 50 ms)", Math.min(...blockedMs)),
    ...feltOf("a frame while texts arrive", receiving),
  ];
}
