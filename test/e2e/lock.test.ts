import { type Browser, chromium, type Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { acceptRequest, addFirstContact, message, press, takeIdentity, write } from "./steps";

const PIN = "123456";
const DECOY_PIN = "654321";
/** What may show nowhere in the decoy. */
const SECRETS = ["Zelda", "Quentin", "rendezvous"];

let network: Network;
let browser: Browser;

beforeAll(async () => {
  network = await startNetwork({ app: { appFolder: "dist/web" }, ports: [0, 0] });
  browser = await chromium.launch(chromiumOptions());
});

afterAll(async () => {
  await browser?.close();
  await network?.stop();
});

async function openPhone(address = ""): Promise<Page> {
  const context = await browser.newContext({
    viewport: { width: 412, height: 915 },
    permissions: ["notifications"],
  });
  const page = await context.newPage();
  await page.goto(address);
  return page;
}

async function type(page: Page, pin: string): Promise<void> {
  for (const digit of pin) await press(page, digit);
}

async function openTab(page: Page, name: RegExp): Promise<void> {
  await page.getByRole("tab", { name }).click();
}

async function setPins(page: Page): Promise<void> {
  await openTab(page, /PRIVACY/);
  await press(page, /^Lock screen/);
  await page.getByRole("switch", { name: "App lock" }).click();
  for (const prompt of ["Enter a 6-digit PIN", "Confirm your PIN"]) {
    await page.getByText(prompt).waitFor();
    await type(page, PIN);
  }
  await press(page, "Change PIN").catch(() => {}); // waits until the sheet has gone
  await press(page, "Cancel");
  await page.goBack();
  await press(page, /^Panic mode/);
  await press(page, "Change decoy PIN");
  await page.getByLabel("Duress Coercion PIN").fill(DECOY_PIN);
  await press(page, "Save PIN");
  await page.getByText("Decoy PIN set correctly.").waitFor();
}

/** All that a person can read, and what the browser shows around it. */
const readable = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker?.getRegistration();
    const notifications = (await registration?.getNotifications()) ?? [];
    const labels = [...document.querySelectorAll("[aria-label], input, textarea")].map(
      (element) =>
        `${element.getAttribute("aria-label")} ${(element as HTMLInputElement).value ?? ""}`,
    );
    const told = notifications.map(({ title, body }) => `${title} ${body}`);
    return [document.title, location.href, document.body.textContent, ...labels, ...told].join(
      "\n",
    );
  });

test("nothing in the decoy tells of the real profile, whatever is pressed", async () => {
  const [anna, ben] = await Promise.all(network.addresses.map(openPhone));
  if (!anna || !ben) throw new Error("two phones are needed");
  const [annaId, benId] = await Promise.all([
    takeIdentity(anna, "Zelda"),
    takeIdentity(ben, "Quentin"),
  ]);
  await addFirstContact(anna, benId);
  await write(anna, "our rendezvous");
  await acceptRequest(ben, "our rendezvous");
  await write(ben, "rendezvous it is");
  await message(anna, "rendezvous it is").waitFor();
  await anna.goBack();
  await setPins(anna);

  await anna.reload();
  await type(anna, DECOY_PIN);
  await anna.getByText("sofia.lopez").waitFor();
  const secrets = [...SECRETS, annaId, benId];
  const look = async (place: string) => {
    const text = await readable(anna);
    const found = secrets.filter((secret) => text.includes(secret));
    expect({ place, found }).toEqual({ place, found: [] });
  };
  for (const tab of [/CHATS/, /COMMUNITIES/, /PRIVACY/]) {
    await openTab(anna, tab);
    const names = await anna
      .getByRole("button")
      .evaluateAll((all) => all.map((b) => b.textContent));
    for (const [place] of names.entries()) {
      await anna
        .getByRole("button")
        .nth(place)
        .click({ timeout: 2_000 })
        .catch(() => {});
      await anna.waitForTimeout(150);
      await look(`${tab} ${names[place]}`);
      await anna.keyboard.press("Escape");
      if (!(await anna.getByRole("tab", { name: tab }).isVisible())) await anna.goBack();
      await anna.waitForTimeout(100);
    }
    await look(`${tab}`);
  }

  await anna.reload();
  await type(anna, PIN);
  await anna.getByText("rendezvous it is").waitFor();
});
