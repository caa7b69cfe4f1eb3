/*
 * Lets one phone scan the code of another through a faked camera, and checks when a contact counts
 * as verified and when a scan is refused. Chromium is told at launch what its camera shows, so
 * each phone is a browser of its own, and Ben's link must be known before Anna's phone can start.
 * The network serves both tests, while the browsers are closed after each.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { encodeIdentityLink, parseIdentityQR } from "@/net/inviteLinks";
import { fromB64, toB64 } from "@/utils/encoding";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { openContext } from "./context";
import { filmCode } from "./film";
import { message, press, takeIdentity, write } from "./steps";

/** Two people hold their phones before each other. What a camera sees is chosen when it starts. */

const folder = mkdtempSync(join(tmpdir(), "corvane-camera-"));
let network: Network;
let browsers: Browser[] = [];

beforeAll(async () => {
  network = await startNetwork({ app: { appFolder: "dist/web" }, ports: [0, 0] });
});
afterEach(async () => {
  await Promise.all(browsers.map((browser) => browser.close()));
  browsers = [];
});
afterAll(async () => {
  await network?.stop();
  rmSync(folder, { recursive: true });
});

/** A new phone with an identity, on the page where contacts are added. */
async function newPhone(port: number, codeInView?: string): Promise<Page> {
  const { args, ...options } = chromiumOptions();
  if (codeInView) {
    // Both tests write to this one name. That works because afterEach has closed the browser that
    // was reading it.
    const film = join(folder, "code.y4m");
    filmCode(codeInView, film);
    args.push("--use-fake-device-for-media-stream", `--use-file-for-fake-video-capture=${film}`);
  }
  const browser = await chromium.launch({ ...options, args });
  // Noted down at once, so that afterEach closes it even if a later step here fails.
  browsers.push(browser);
  const context = await openContext(browser, {
    viewport: { width: 412, height: 915 },
    permissions: ["camera"],
  });
  const page = await context.newPage();
  await page.goto(network.addresses[port] ?? "");
  await takeIdentity(page, port === 0 ? "Anna" : "Ben");
  await press(page, "Add my first contact");
  return page;
}

/**
 * Expects the page where contacts are added and returns to it, so the caller can go on from there.
 */
async function linkOf(page: Page): Promise<string> {
  await press(page, /^Invite link/);
  const link = await page.getByTestId("own-link").innerText();
  await press(page, "Back");
  return link;
}

async function scan(page: Page): Promise<void> {
  await press(page, /^In person/);
  await press(page, "Scan the contact's QR code");
}

test("somebody whose code the camera sees is a verified contact", async () => {
  const ben = await newPhone(1);
  const link = await linkOf(ben);
  const anna = await newPhone(0, link);
  await scan(anna);
  await anna.getByText("IDENTITY VERIFIED").waitFor();
  await anna
    .getByText(parseIdentityQR(link)?.orvelId ?? "")
    .first()
    .waitFor();
  await press(anna, "Open chat with the added contact");
  await anna.getByText("First contact verified").waitFor();
});

test("a code with a known Orvel ID and another key changes nothing", async () => {
  const ben = await newPhone(1);
  const address = parseIdentityQR(await linkOf(ben));
  if (!address) throw new Error("no link");
  const key = fromB64(address.publicKeyB64);
  // Flips the lowest bit of one byte, so 64 would become 65. The key keeps its length and differs
  // from Ben's in that bit alone, while the ID in the link stays his.
  key[20] = (key[20] ?? 0) ^ 1;
  const anna = await newPhone(0, encodeIdentityLink({ ...address, publicKeyB64: toB64(key) }));

  // Adding by ID comes first, so that Ben is already known with his real key when the camera shows
  // the altered one.
  await press(anna, /^By Orvel ID/);
  await anna.getByLabel("ORVEL ID").fill(address.orvelId);
  await press(anna, "Add contact");
  await anna.getByText("NOT VERIFIED").waitFor();
  await press(anna, "Add another contact");
  await scan(anna);
  await anna.getByText("Security alert").waitFor();
  await press(anna, "Cancel");
  await anna.getByText("YOUR ORVEL ID").waitFor();

  // With the other key Ben couldn't read it.
  await press(anna, "Back");
  await press(anna, "Back");
  await press(ben, "Back");
  await anna.getByText("Ben", { exact: true }).click();
  await write(anna, "Is that you?");
  // Ben can read the message, so the refused scan has not replaced his key on Anna's phone.
  await ben.getByText("Is that you?").waitFor();
  expect(await message(anna, "Is that you?").count()).toBe(1);
});
