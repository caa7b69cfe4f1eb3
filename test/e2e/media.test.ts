import { type Browser, chromium, type Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { film } from "../media/film";
import { acceptRequest, addFirstContact, message, press, takeIdentity, write } from "./steps";

let network: Network;
let browser: Browser;
let anna: Page;
let ben: Page;

beforeAll(async () => {
  network = await startNetwork({ app: { appFolder: "dist/web" }, ports: [0, 0] });
  browser = await chromium.launch(chromiumOptions());
  const open = async (port: number) => {
    const context = await browser.newContext({ viewport: { width: 412, height: 915 } });
    const page = await context.newPage();
    await page.goto(network.addresses[port] ?? "");
    return page;
  };
  [anna, ben] = await Promise.all([open(0), open(1)]);
  const [, benId] = await Promise.all([takeIdentity(anna, "Anna"), takeIdentity(ben, "Ben")]);
  await addFirstContact(anna, benId);
  await write(anna, "Hello Ben");
  await acceptRequest(ben, "Hello Ben");
});
afterAll(async () => {
  await browser?.close();
  await network?.stop();
});

type Chosen = Exclude<Parameters<Page["setInputFiles"]>[1], string | readonly string[]>;

async function attach(kind: string, chosen: Chosen): Promise<void> {
  await press(anna, "Attach file");
  const [chooser] = await Promise.all([anna.waitForEvent("filechooser"), press(anna, kind)]);
  await chooser.setFiles(chosen);
}

test("several photos go out in one message, with what was written to them", async () => {
  const buffer = await anna.screenshot({ type: "jpeg" });
  const photos = ["a.jpg", "b.jpg"].map((name) => ({ name, mimeType: "image/jpeg", buffer }));
  await attach("Photo", photos);
  await anna.getByText("2 attachments").waitFor();
  await anna.getByPlaceholder("Add a message… (optional)").fill("From the lake");
  await press(anna, "Send");
  const received = message(ben, "From the lake");
  await received.locator("img").nth(1).waitFor();
  expect(await received.locator("img").count()).toBe(2);
});

test("a trimmed video arrives as long as it was left, and with its sound", async () => {
  await attach("Video", { name: "a.mp4", mimeType: "video/mp4", buffer: Buffer.from(film()) });
  const range = anna.getByTestId("trim-range");
  await range.hover({ position: { x: 2, y: 20 } }); // once its page has come in
  const { x = 0, y = 0, width = 0 } = (await range.boundingBox()) ?? {};
  await anna.mouse.down();
  await anna.mouse.move(x + width / 3, y + 20, { steps: 5 });
  await anna.mouse.up();
  await press(anna, "Save");
  await press(anna, "Proceed");

  const video = ben.locator("video");
  await video.waitFor();
  const played = await video.evaluate(async (element) => {
    const player = element as HTMLVideoElement & { webkitAudioDecodedByteCount: number };
    player.muted = true; // else a page that nobody has touched may not play
    await player.play();
    while (player.currentTime < 0.5) await new Promise((resolve) => setTimeout(resolve, 50));
    return { seconds: player.duration, sound: player.webkitAudioDecodedByteCount };
  });
  // It begins at a whole picture, and there is one every second.
  expect(played.seconds).toBeGreaterThan(2.9);
  expect(played.seconds).toBeLessThan(4.1);
  expect(played.sound).toBeGreaterThan(0);
});

test("what lies open is covered while the app is left, and is as it was afterwards", async () => {
  const leave = (isLeft: boolean) =>
    anna.evaluate((hidden) => {
      Object.defineProperty(document, "hidden", { configurable: true, value: hidden });
      document.dispatchEvent(new Event("visibilitychange"));
    }, isLeft);
  const buffer = await anna.screenshot({ type: "jpeg" });
  await attach("Photo", { name: "a.jpg", mimeType: "image/jpeg", buffer });
  const caption = anna.getByPlaceholder("Add a caption…");
  await caption.fill("Half a sentence");
  await anna.waitForTimeout(300); // the trip to the picker has ended
  await leave(true);
  await anna.getByText("CORVANE SECURE SESSION").click({ trial: true }); // nothing lies over it
  await leave(false);
  await caption.click();
  expect(await caption.inputValue()).toBe("Half a sentence");
});
