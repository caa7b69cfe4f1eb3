import type { Page } from "playwright";
import { inBuiltApp, SLOWER, slowDown } from "./builtApp";
import { addChats } from "./longChat";
import { type BenchResult, middleOf } from "./measure";

const CHATS = 200;
const MESSAGES = 100_000;
const ROUNDS = 5;
/** From then on the browser has the app compiled, as a phone has it from the beginning. */
const FIRST_STARTS = 2;

/** From the page's first moment to the first frame with the newest message of a chat. */
const untilList = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const isThere = () => /the train was late/.test(document.body.textContent ?? "");
    while (!isThere()) await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    return performance.now();
  });

/** The whole start, as somebody with a slow phone sees it. */
export const benchStartPage = (): Promise<BenchResult[]> =>
  inBuiltApp(async (open) => {
    const { context, page, address } = await open("Anna");
    const chats = Array.from({ length: CHATS }, (_, i) => ({
      name: `Chat ${i}`,
      messages: MESSAGES / CHATS,
    }));
    await addChats(page, chats);
    await page.close();
    const times: number[] = [];
    for (let i = -FIRST_STARTS; i < ROUNDS; i++) {
      const started = await context.newPage();
      await slowDown(started);
      await started.goto(address, { waitUntil: "commit" });
      const ms = await untilList(started);
      if (i >= 0) times.push(ms);
      await started.close();
    }
    const name = `from the start to the chat list, ${SLOWER} times slower (aim: 2,500 ms)`;
    return [{ name, micros: middleOf(times) * 1000 }];
  });
