/*
 * Makes one picture of three app screens, filled with invented chats. Contacts and messages are
 * put straight into the running app's own stores, then the page is clicked through and
 * photographed after each step. The screenshots stay in memory as base64 until a second page lays
 * them out in a row, and a screenshot of that page becomes the file. The app's modules are
 * imported as types alone: they give the inApp calls their types and load nothing here.
 */
import type { Page } from "playwright";
import type { deriveOrvelId } from "@/crypto/orvelId";
import type { nacl } from "@/crypto/primitives";
import type { saveMessage } from "@/db/local";
import type { useContacts } from "@/store/contacts";
import type { useMessages } from "@/store/messages";
import type { toB64 } from "@/utils/encoding";
import { inBuiltApp } from "../bench/builtApp";

/** Beginning with the oldest; "> " marks the user's own. */
const CHATS: Record<string, readonly string[]> = {
  Ines: ["> Happy birthday! 40 already?", "39 and a bit, thank you very much"],
  "Dr. Osei": ["The results are fine. Sleep more.", "> I'll try"],
  Marta: ["The keys are under the third pot", "> Thank you! I'll water the plants, too"],
  "Uncle Theo": ["> Did the doctor call?", "All good. Come on Sunday, there will be soup"],
  Jonas: ["> The article is out tomorrow", "Then nobody sleeps tonight"],
  Amira: [
    "Are you still at the library?",
    "> Until six. Shall I bring the maps?",
    "Yes please, and the *good* pens",
    "> Found the old one of the harbour, look what somebody wrote on its back",
    "> _For whoever gets lost: the sea is always west_",
    "I love it",
    "Half past six at the bridge?",
    "> I'll be there",
  ],
};
const MINUTE_MS = 60_000;
const GAP_PX = 28;
const SCREEN = { width: 412, height: 800 };

/**
 * Playwright runs the inner function in the page, where this module's constants don't exist, so
 * they go in as an argument.
 */
const addChats = (page: Page): Promise<void> =>
  page.evaluate(
    async ({ chats, minuteMs }) => {
      // The 18 lines are 4 minutes apart, which makes 72 minutes: the last one is 3 minutes old.
      // More than 18 lines would soon reach into the future.
      let createdAt = Date.now() - 75 * minuteMs;
      for (const [name, lines] of Object.entries(chats)) {
        const { publicKey } = inApp<typeof nacl>("nacl").box.keyPair();
        const orvelId = inApp<typeof deriveOrvelId>("deriveOrvelId")(publicKey);
        const publicKeyB64 = inApp<typeof toB64>("toB64")(publicKey);
        const contact = { orvelId, publicKeyB64, name, profileName: name, verified: true };
        await inApp<typeof useContacts>("useContacts")
          .getState()
          .addContact({ ...contact, addedAt: createdAt });
        for (const [place, line] of lines.entries()) {
          createdAt += 4 * minuteMs;
          await inApp<typeof saveMessage>("saveMessage")({
            id: `${name} ${place}`,
            chatId: orvelId,
            direction: line.startsWith("> ") ? "out" : "in",
            body: line.replace(/^> /, ""),
            createdAt,
            deliveryStatus: "read",
          });
        }
      }
      // The messages went to storage one by one, so the list is loaded after the last of them.
      await inApp<typeof useMessages>("useMessages").getState().loadChatList();
    },
    { chats: CHATS, minuteMs: MINUTE_MS },
  );

/** Three screens side by side. */
export const main = (file: string): Promise<void> =>
  inBuiltApp(async (open) => {
    const { page, context } = await open("Nora");
    await context.grantPermissions(["notifications"]);
    await page.setViewportSize(SCREEN);
    await addChats(page);
    const screens: string[] = [];
    const take = async () => {
      // Gives the screen a second to finish drawing.
      await page.waitForTimeout(1_000);
      screens.push((await page.screenshot()).toString("base64"));
    };
    await page.getByRole("button", { name: /^Just/ }).click();
    await take();
    // Has to match the end of Amira's chat in CHATS, and nothing else on the screen: Playwright
    // refuses to click when a text is found twice.
    await page.getByText("I'll be there").click();
    await take();
    await page.goBack();
    await page.getByRole("tab", { name: "PRIVACY" }).click();
    await take();

    const sheet = await context.newPage();
    const pictures = screens.map((data) => `<img src="data:image/png;base64,${data}">`).join("");
    // With max-content the body is as wide as its pictures: 3 × 412 + 2 × 28 = 1292 pixels at a
    // device scale of 1.
    await sheet.setContent(`<style>
      body { margin: 0; width: max-content; display: flex; gap: ${GAP_PX}px }
      img { border-radius: 24px }
    </style><body>${pictures}</body>`);
    // Without the page's white background, the gaps and rounded corners stay transparent.
    await sheet.locator("body").screenshot({ path: file, omitBackground: true });
  });
