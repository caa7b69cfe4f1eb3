/*
 * Brings the built app into states that take the screen from the user: a stopped relay, a signed
 * wipe link, a lost database key. Each test has a phone of its own in a new browser context, but
 * network and browser are shared, so the test that stops the relay must start it again for those
 * after it. `changeItems` reads and alters the phone's stored items behind the app's back.
 * `signerOf` builds on it to sign in the test process with the phone's key.
 */
import { type Browser, chromium, type Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { vault } from "@/crypto/vault";
import type { useIdentity } from "@/store/identity";
import { toB64, utf8 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { openContext } from "./context";
import { reachInside } from "./inside";
import { press, takeIdentity } from "./steps";

/** What takes the whole screen from the user, and what is there afterwards. */

const NO_RELAY = "We can't reach any relay";

let network: Network;
let browser: Browser;

beforeAll(async () => {
  network = await startNetwork({ app: { appFolder: "dist/web" } });
  browser = await chromium.launch(chromiumOptions());
});

afterAll(async () => {
  await browser?.close();
  await network?.stop();
});

/** With an identity, on the list of chats. */
async function newPhone(): Promise<{ page: Page }> {
  const context = await openContext(browser, { viewport: { width: 360, height: 740 } });
  await reachInside(context);
  const page = await context.newPage();
  await page.goto(network.addresses[0] ?? "");
  await takeIdentity(page);
  return { page };
}

/** Changes the phone's key store, and gives what it held before. */
const changeItems = (page: Page, items: Record<string, string | null>) =>
  page.evaluate(async (entries) => {
    // Settles on success only; a failed request keeps the test waiting until its time limit.
    const result = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => {
        request.onsuccess = () => resolve(request.result);
      });
    const database = await result(indexedDB.open("corvane"));
    const secrets = database.transaction("secrets", "readwrite").objectStore("secrets");
    // Read before anything is changed, so it is the old state. Nothing but requests of this
    // transaction may be awaited from here to the last change, since IndexedDB ends a transaction
    // that has none left.
    const before: Record<string, string> = {};
    for (const name of await result(secrets.getAllKeys())) {
      before[String(name)] = await result(secrets.get(name));
    }
    for (const [name, value] of entries) {
      // null deletes an entry, while a string adds or replaces it.
      if (value === null) await result(secrets.delete(name));
      else await result(secrets.put(value, name));
    }
    // An open connection would hold up a later deletion or upgrade of the database.
    database.close();
    return before;
  }, Object.entries(items));

/** Signs with the key of the phone's identity, as its panic settings do. */
async function signerOf(page: Page): Promise<(text: string) => string> {
  // No items to change makes this a plain read.
  const { "orvel.vaultKey.self": vaultKey = "", "orvel.signSecretKey.b64": stored = "" } =
    await changeItems(page, {});
  // The phone's vault key goes into this process's store before the unlock, so that "self" here is
  // the phone's vault and its stored signing key can be opened.
  await ss.set("orvel.vaultKey.self", vaultKey);
  await vault.unlock("self");
  const { key } = vault.openStored("self", "ed25519", stored);
  return (text) => toB64(vault.sign(key, utf8(text)));
}

test("what was typed is still there when the relay comes back", async () => {
  const { page } = await newPhone();
  await press(page, "Add my first contact");
  await press(page, /^By Orvel ID/);
  const field = page.getByLabel("ORVEL ID");
  await field.fill("ABC-D");
  await network.official.stop();
  await page.getByText(NO_RELAY).waitFor();
  // The notice takes the field out of sight; its value further down tells whether the text
  // outlived that.
  expect(await field.isVisible()).toBe(false);
  await network.official.restart();
  await field.waitFor();
  expect(await field.inputValue()).toBe("ABC-D");
});

test("a wipe link that starts the app erases all profiles, if it is the user's own", async () => {
  const { page } = await newPhone();
  // A second profile, so that the wipe has more to erase than the active one.
  await page.evaluate(() => inApp<typeof useIdentity>("useIdentity").getState().createSlot());
  const signed = await signerOf(page);
  const config = { remoteToken: "token", remoteTokenSig: signed("token") };
  await changeItems(page, { "orvel.panic.v1": JSON.stringify(config) });
  const open = async (signature: string) => {
    // Leaves the app first: an address that differs only after the # would not load the page anew,
    // and the link has to be there when the app starts.
    await page.goto("about:blank");
    // Base64 can hold "+", "/" and "="; unescaped, a "+" in a query may be read as a space.
    const query = `token=token&sig=${encodeURIComponent(signature)}`;
    await page.goto(`${network.addresses[0]}/a#panic?${query}`);
  };
  // The right key, but over another text than the token: the app must start as usual and erase
  // nothing.
  await open(signed("another"));
  await page.getByRole("button", { name: "Add my first contact" }).waitFor();
  const keysOf = async () =>
    Object.keys(await changeItems(page, {})).filter((name) => name.includes("SecretKey"));
  // Shows that the filter does find keys; without this, the empty list after the wipe would prove
  // nothing.
  expect(await keysOf()).not.toEqual([]);
  await open(signed("token"));
  await page.getByRole("button", { name: "Generate my identity" }).waitFor();
  expect(await keysOf()).toEqual([]);
  // One more start, to see that the identity is gone from storage too and not just from the
  // running page.
  await page.reload();
  await page.getByRole("button", { name: "Generate my identity" }).waitFor();
});

test("somebody whose database key is lost can start over", async () => {
  const { page } = await newPhone();
  // Just this entry goes and the others stay, so the app starts with an identity whose data it
  // can't read.
  await changeItems(page, { "orvel.dbEncKey.b64": null });
  await page.reload();
  await page.getByText("Your data can't be unlocked").waitFor();
  await press(page, "Start over with a new identity");
  await press(page, "Delete and start over");
  await takeIdentity(page, "Anna again");
});
