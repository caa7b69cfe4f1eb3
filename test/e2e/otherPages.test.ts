/*
 * Opens the app through its gateway next to a page from another origin, and checks that this page
 * can't get through to the relay or to the app's storage. The relay here is a plain server that
 * notes each request in asked, so an empty list proves that nothing came through. The app then
 * makes one request itself, which shows that the way is open to it and that the relay's answer
 * leaves its storage as it was.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { type Browser, chromium } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { OFFICIAL_ONION } from "@/config";
import { createGateway } from "../../relay/gateway";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { openContext } from "./context";

/** What a page of someone else can do while the app is open, with the help of a hostile relay. */

const SCRIPT = `<script>localStorage.taken = indexedDB ? "all of it" : ""</script>`;
const RELAY_PAGE = `/onion/${OFFICIAL_ONION}/80/page`;

/** Answers everything with a page that runs a script, and orders to the browser. */
const relay = createServer((request, response) => {
  asked.push(String(request.url));
  // If the browser obeyed this header under the app's address, the value kept there would be gone
  // at the end.
  response.writeHead(200, { "content-type": "text/html", "clear-site-data": '"storage"' });
  response.end(SCRIPT);
});
relay.on("upgrade", (request, socket) => {
  asked.push(String(request.url));
  socket.destroy();
});
const otherSite = createServer((_, response) => response.end("<title>Cats</title>"));
const asked: string[] = [];

let browser: Browser;
let app: string;
let other: string;
/**
 * The port is looked up through a function because the relay has none until beforeAll has made it
 * listen.
 */
const gateway = createGateway(() => (relay.address() as AddressInfo).port, {
  appFolder: "dist/web",
});

beforeAll(async () => {
  for (const server of [relay, otherSite]) {
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  }
  const port = await gateway.listen(0);
  app = `http://localhost:${port}`;
  // The same host name with another port is another origin, so the browser keeps its storage apart
  // from the app's.
  other = `http://localhost:${(otherSite.address() as AddressInfo).port}`;
  const { args, ...options } = chromiumOptions();
  args.push("--host-resolver-rules=MAP cats.example 127.0.0.1");
  browser = await chromium.launch({ ...options, args });
});

afterAll(async () => {
  await browser?.close();
  await gateway.stop();
  for (const server of [relay, otherSite]) server.close();
});

test("another page reaches neither the relays nor what the app has stored", async () => {
  const context = await openContext(browser);
  const phone = await context.newPage();
  await phone.goto(app);
  await phone.evaluate("localStorage.kept = 'yes'");

  const page = await context.newPage();
  await page.goto(other);
  const tries = await page.evaluate(
    async ([address, relayPage]) => {
      const url = `${address}${relayPage}`;
      // In this mode a browser sends the request without asking first and hides the answer from
      // the page. Whether it got through can therefore be seen only in asked.
      const request = fetch(url, { method: "POST", mode: "no-cors", body: "{}" });
      await request.catch(() => {});
      const socket = new WebSocket(url.replace("http", "ws"));
      const isOpen = await new Promise((resolve) => {
        socket.onopen = () => resolve(true);
        socket.onerror = () => resolve(false);
      });
      const frame = document.body.appendChild(document.createElement("iframe"));
      frame.src = String(address);
      await new Promise((resolve) => {
        frame.onload = resolve;
      });
      return { isOpen };
    },
    [app, RELAY_PAGE],
  );
  expect(tries).toEqual({ isOpen: false });
  const framed = page.frames().find((frame) => frame !== page.mainFrame());
  // The frame must exist and be without the app's root element; a missing frame would give
  // undefined and fail as well.
  expect(await framed?.locator("#root").count()).toBe(0);

  // Opened as a page, the relay's answer would run its script under the app's own address.
  await page.goto(`${app}${RELAY_PAGE}`).catch(() => {});
  expect(asked).toEqual([]);

  // The app itself does ask the relay, which may answer anything.
  await phone.evaluate((relayPage) => fetch(relayPage).then((answer) => answer.text()), RELAY_PAGE);
  // The gateway strips the front of the path, so the relay sees just the last part.
  expect(asked).toEqual(["/page"]);
  expect(await phone.evaluate("({ ...localStorage })")).toEqual({ kept: "yes" });

  // A name of the other site that now leads here.
  const rebound = await page.goto(app.replace("localhost", "cats.example"));
  // The connection reaches the same port, but the request names cats.example as its host and is
  // turned away for that.
  expect(rebound?.status()).toBe(403);
});
