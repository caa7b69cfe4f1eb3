import type { Page } from "playwright";
import type { sendText } from "@/socket/sendText";
import type { useContacts } from "@/store/contacts";
import type { useIdentity } from "@/store/identity";
import { message } from "../../test/e2e/steps";
import { type BuiltPhone, SLOWER, slowDown } from "./builtApp";
import { type BenchResult, feltOf } from "./measure";

const ARRIVING_A_SECOND = 20;
const SENT_FOR_S = 15;
const KEY_MS = 100;

/** Ends when all have left. */
const sendMany = (page: Page, to: string) =>
  page.evaluate(
    async ({ orvelId, perSecond, seconds }) => {
      const { identity } = inApp<typeof useIdentity>("useIdentity").getState();
      const contact = inApp<typeof useContacts>("useContacts").getState().get(orvelId);
      if (!identity || !contact) throw new Error("nobody to write to");
      const startedAt = performance.now();
      const sent: Promise<void>[] = [];
      for (let i = 0; i < perSecond * seconds; i++) {
        const text = `Stream ${i}.`;
        sent.push(inApp<typeof sendText>("sendText")({ identity, contact, text }));
        const waitMs = startedAt + ((i + 1) * 1000) / perSecond - performance.now();
        await new Promise((resolve) => setTimeout(resolve, waitMs));
      }
      await Promise.all(sent);
    },
    { orvelId: to, perSecond: ARRIVING_A_SECOND, seconds: SENT_FOR_S },
  );

/** Notes for each letter how long it took from the key to the end of the first frame with it. */
const watchLetters = (page: Page) =>
  page.evaluate(() => {
    const letterMs: number[] = [];
    let keyAt = 0;
    const noteKey = ({ timeStamp }: Event) => {
      keyAt = timeStamp;
    };
    const noteLetter = () => {
      const pressedAt = keyAt;
      const note = () => letterMs.push(performance.now() - pressedAt);
      // Comes right after the frame. A message would also wait for what the app does next.
      requestAnimationFrame(() => void scheduler.postTask(note, { priority: "user-blocking" }));
    };
    Object.assign(globalThis, { letterMs });
    addEventListener("keydown", noteKey, { capture: true });
    addEventListener("input", noteLetter, { capture: true });
  });

/** Somebody with a slow phone writes while the other one doesn't stop. The page shows the chat list. */
export async function benchTyping(anna: BuiltPhone, ben: BuiltPhone): Promise<BenchResult[]> {
  const { page } = anna;
  await page.getByRole("button").filter({ hasText: "News" }).click();
  await watchLetters(page);
  await slowDown(page);
  let isSending = true;
  const sending = sendMany(ben.page, anna.orvelId).finally(() => {
    isSending = false;
  });
  await message(page, "Stream 0.").waitFor();
  await page.getByPlaceholder("Encrypted message…").focus();
  while (isSending) {
    await page.keyboard.type("a");
    await page.waitForTimeout(KEY_MS);
  }
  await sending;
  const letters = await page.evaluate(
    () => (globalThis as unknown as { letterMs: number[] }).letterMs,
  );
  const name = `a letter while ${ARRIVING_A_SECOND} texts a second arrive, ${SLOWER} times slower`;
  return feltOf(name, letters, ["50 ms", "200 ms"]);
}
