/*
 * Checks the notifications Ben gets for Anna's messages, and what their buttons do with the app
 * open and after it was closed. The page counts each notification it has shown, and the tests wait
 * for that count before they ask the service worker what is on display. Button presses are
 * imitated inside the worker, which belongs to the browser context and so outlives Ben's page.
 */
import { type Browser, type BrowserContext, chromium, type Page, type Worker } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { openContext } from "./context";
import {
  acceptRequest,
  addFirstContact,
  message,
  takeIdentity,
  press as tap,
  write,
} from "./steps";

/** What the built app shows outside its page, and the buttons on it. */

const PHONE = { width: 412, height: 915 };
/** Asked for them while a new one appears, Chromium forgets that one. */
const SETTLE_MS = 200;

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

async function openPhone(port: number): Promise<{ page: Page; context: BrowserContext }> {
  const origin = network.addresses[port] ?? "";
  // With a base address, a bare path can be opened, here and when the worker names the page to
  // open after a reply.
  const context = await openContext(browser, { viewport: PHONE, baseURL: origin });
  await context.grantPermissions(["notifications"], { origin }); // nobody answers the question here
  await context.addInitScript(countShown);
  const page = await context.newPage();
  await page.goto("/");
  return { page, context };
}

/**
 * Runs in the page before the app's scripts and is sent there as text, so it can use nothing from
 * this file. It counts after the original call has succeeded; a notification that was refused is
 * not counted.
 */
function countShown(): void {
  const { prototype } = ServiceWorkerRegistration;
  const { showNotification } = prototype;
  const scope = globalThis as { shownCount?: number };
  prototype.showNotification = async function (...args) {
    await showNotification.apply(this, args);
    scope.shownCount = (scope.shownCount ?? 0) + 1;
  };
}

/** Since the page was opened. */
async function hasShown(page: Page, count: number): Promise<void> {
  // Waits for exactly this total, not for so many new ones, so the calls for one page go 1, 2, 3.
  // Zero would never match, because the count is undefined until something was shown.
  await page.waitForFunction(
    (n) => (globalThis as { shownCount?: number }).shownCount === n,
    count,
  );
  await page.waitForTimeout(SETTLE_MS);
}

interface WorkerScope {
  registration: ServiceWorkerRegistration;
  clients: { openWindow(url: string): Promise<unknown> };
}

const shownBy = (worker: Worker) =>
  worker.evaluate(async () => {
    const { registration } = globalThis as unknown as WorkerScope;
    const shown = await registration.getNotifications();
    return shown.map(({ title, body }) => ({ title, body }));
  });

/** A headless browser has nothing to click on. Gives the address that opens, if any. */
const press = (worker: Worker, action: string, reply?: string) =>
  worker.evaluate(
    async ({ action, reply }) => {
      const { registration, clients } = globalThis as unknown as WorkerScope;
      // Takes the first one on display, so a test should leave just one there before pressing.
      const [notification] = await registration.getNotifications();
      const work: Promise<unknown>[] = [];
      let opened: string | undefined;
      clients.openWindow = async (url) => {
        opened = url; // the real one wants a real click
      };
      // A plain event has no waitUntil, so this one gathers the promises the app's handler passes
      // in. Awaiting them below means its work is done before the result is read.
      const waitUntil = (promise: Promise<unknown>) => void work.push(promise);
      const event = new Event("notificationclick");
      dispatchEvent(Object.assign(event, { notification, action, reply, waitUntil }));
      await Promise.all(work);
      return opened;
    },
    { action, reply },
  );

test("a message is marked as read, and one is answered after the app was closed", async () => {
  const [{ page: anna }, { page: ben, context }] = await Promise.all([openPhone(0), openPhone(1)]);
  const [, benId] = await Promise.all([takeIdentity(anna), takeIdentity(ben)]);
  // The wait begins before Ben's worker can be needed, since the event is not repeated for a late
  // listener.
  const started = context.waitForEvent("serviceworker");
  await addFirstContact(anna, benId);
  await write(anna, "Hello Ben");
  const worker = await started;
  await hasShown(ben, 1);
  expect(await ben.title()).toBe("(1) Corvane");
  expect(await shownBy(worker)).toEqual([
    { title: "Corvane", body: "New encrypted message ● E2EE" },
  ]);

  await acceptRequest(ben, "Hello Ben"); // what strangers write has no buttons
  await tap(ben, "Back");
  await write(anna, "Lunch?");
  await hasShown(ben, 2);
  // Undefined means that no window was opened: marking as read happens without bringing up the
  // app.
  expect(await press(worker, "MARK_READ")).toBeUndefined();
  await ben.waitForFunction(() => document.title === "Corvane");
  await expect.poll(() => shownBy(worker)).toEqual([]);

  await write(anna, "Are you there?");
  await hasShown(ben, 3);
  await ben.close();
  const opened = await press(worker, "REPLY", "Yes!");
  const again = await context.newPage();
  // Stands in for the window the worker wanted to open. Anna's side is checked for the answer
  // after this page has loaded.
  await again.goto(opened ?? "");
  await message(anna, "Yes!").waitFor();
  await expect.poll(() => shownBy(worker)).toEqual([]);
});
