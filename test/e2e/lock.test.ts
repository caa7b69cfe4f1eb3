/*
 * Checks that the lock, and the decoy profile behind a second PIN, give away nothing of the real
 * profile. The tests share one network and one browser but open contexts of their own, so they can
 * run at the same time. Each creates an identity and sets both PINs with `setPins`; from then on a
 * reload or a return from another app ends at the lock. The largest test fills the real profile
 * with telling words, presses its way through the decoy, and compares what was stored before and
 * after.
 */
import { type Browser, chromium, type Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { setTorConnection } from "@/net/torSettings";
import type { recentSearches } from "@/screens/search/recentSearches";
import type { migrateHomeRelay } from "@/socket/relayMove";
import type { useChannels } from "@/store/channels";
import type { useDistribution } from "@/store/distribution";
import type { useGroups } from "@/store/groups";
import type { useIdentity } from "@/store/identity";
import type { useMessages } from "@/store/messages";
import type { usePreferences } from "@/store/preferences";
import type { useProfiles } from "@/store/profiles";
import type { useSecurityDiagnostics } from "@/store/securityDiagnostics";
import { type Network, SELF_HOSTED_ONION, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { openContext } from "./context";
import { reachInside } from "./inside";
import { pressEverything, type Walk } from "./pressAll";
import { acceptRequest, addFirstContact, message, press, takeIdentity, write } from "./steps";

const PIN = "112233";
const DECOY_PIN = "332211";
/** What may show nowhere in the decoy. The own relay can be shortened, but never to less. */
const BRIDGE = "192.0.2.77:443";
const SECRETS = [
  ...["Zelda", "Quentin", "rendezvous", BRIDGE],
  ...[SELF_HOSTED_ONION.slice(0, 6), "fell back to classic encryption"],
];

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
  const context = await openContext(browser, {
    viewport: { width: 412, height: 915 },
    permissions: ["notifications"],
  });
  await reachInside(context);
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

async function confirmAsOwner(page: Page): Promise<void> {
  const field = page.getByLabel("Enter your app PIN to continue.");
  await field.fill(PIN);
  await press(page, "Confirm");
  await field.waitFor({ state: "detached" });
}

async function setPins(page: Page): Promise<void> {
  await openTab(page, /PRIVACY/);
  await press(page, /^Lock screen/);
  await page.getByRole("switch", { name: "App lock" }).click();
  for (const prompt of ["Enter a 6-digit PIN", "Confirm your PIN"]) {
    // The prompt has to be there before the digits are typed, or those of the second round could
    // land in the first entry.
    await page.getByText(prompt).waitFor();
    await type(page, PIN);
  }
  await press(page, "Change PIN").catch(() => {}); // waits until the sheet has gone
  await press(page, "Cancel");
  await page.goBack();
  await press(page, /^Panic mode/);
  await press(page, "Change decoy PIN");
  await confirmAsOwner(page);
  await page.getByLabel("Duress Coercion PIN").fill(DECOY_PIN);
  await press(page, "Save PIN");
  await page.getByText("Decoy PIN set correctly.").waitFor();
}

/** To another app, and back. */
const leaveAndReturn = (page: Page): Promise<void> =>
  page.evaluate(() => {
    for (const hidden of [true, false]) {
      // An own property hides the browser's `hidden`. Without `configurable` the second round
      // couldn't change it from true to false.
      Object.defineProperty(document, "hidden", { configurable: true, value: hidden });
      document.dispatchEvent(new Event("visibilitychange"));
    }
  });

/** What the phone tells outside the page. */
const notifications = (page: Page): Promise<string[]> =>
  page.evaluate(async () => {
    const registration = await navigator.serviceWorker?.getRegistration();
    const told = (await registration?.getNotifications()) ?? [];
    return told.map(({ title, body }) => `${title} ${body}`);
  });

/** More that nobody may hear of: each in a place of its own. */
const addSecrets = (page: Page, friend: string): Promise<void> =>
  page.evaluate(async (benId) => {
    const text = "rendezvous";
    await inApp<typeof useGroups>("useGroups").getState().createGroup(text, [benId], "#3b82f6");
    await inApp<typeof useDistribution>("useDistribution").getState().create(text, [benId]);
    const channel = { name: text, description: text, channelType: "open" } as const;
    const made = await inApp<typeof useChannels>("useChannels").getState().createChannel(channel);
    // A failure comes back as a result, not as an error; going on would leave one secret less to
    // look for.
    if (!made.ok) throw new Error("no channel");
    await inApp<typeof recentSearches>("recentSearches").change(() => [text]);
    await inApp<typeof useIdentity>("useIdentity").getState().updateStatus(text);
    await inApp<typeof useProfiles>("useProfiles").getState().createProfile(text, "#3b82f6");
    const preferences = inApp<typeof usePreferences>("usePreferences").getState();
    await preferences.set("notifKeywords", [text]);
    await preferences.set("mutedChats", [benId]);
  }, friend);

/** A relay at home, a friend's bridge, and a session that fell back: each tells who somebody is. */
const addTraces = (page: Page): Promise<void> =>
  page.evaluate(
    async ([onion, bridge]) => {
      const { identity } = inApp<typeof useIdentity>("useIdentity").getState();
      if (!identity) throw new Error("no identity");
      const move = await inApp<typeof migrateHomeRelay>("migrateHomeRelay")({ onion }, identity);
      if (!move.ok) throw new Error(`no move: ${move.error}`);
      await inApp<typeof setTorConnection>("setTorConnection")("custom", bridge);
      const diagnostics = inApp<typeof useSecurityDiagnostics>("useSecurityDiagnostics");
      await diagnostics.getState().recordPqDowngrade();
    },
    [SELF_HOSTED_ONION, BRIDGE] as const,
  );

/** The phone's own, and what the open connection notes. */
const MAY_CHANGE = /^files .cache|mailboxRoot.lastEpoch$/;

/** All that the phone has stored, but for the decoy: names, and what tells one content from another. */
const stored = (page: Page): Promise<Record<string, string>> =>
  page.evaluate(async () => {
    const resultOf = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    // Opened without a version, so an existing database stays at the one it has.
    const database = await resultOf(indexedDB.open("corvane"));
    const all: Record<string, string> = {};
    for (const name of database.objectStoreNames) {
      const store = database.transaction(name).objectStore(name);
      // Both requests belong to one transaction and answer in the order of the keys, so
      // `values[i]` is the content of `keys[i]`.
      const [keys, values] = await Promise.all([
        resultOf(store.getAllKeys()),
        resultOf(store.getAll()),
      ]);
      for (const [i, key] of keys.entries()) {
        const content = new Response(values[i] as BodyInit);
        const hash = await crypto.subtle.digest("SHA-256", await content.arrayBuffer());
        // An entry is named by store and key, and holds the hash as a text of numbers such as
        // "12,255,…", which `!==` can compare.
        all[`${name} ${key}`] = String(new Uint8Array(hash));
      }
    }
    // A connection left open would hold up a later upgrade or deletion of the database.
    database.close();
    const { "secrets orvel.duress.decoy.v1": _, ...others } = all;
    return others;
  });

/** Presses its share of everything in the decoy, and opens the real profile again. */
async function walkThroughDecoy(share: { turn: number; phones: number }): Promise<Walk> {
  // Each walk opens two contexts of its own, so both walks can use the same addresses and still
  // keep their storage apart.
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
  // Whatever has to stay hidden is put in while the real profile is open, before there is a PIN.
  await addTraces(anna);
  await addSecrets(anna, benId);
  await setPins(anna);

  await anna.reload();
  await type(anna, DECOY_PIN);
  await anna.getByText("sofia.lopez").waitFor();
  // Taken once the decoy shows, so what was stored up to then doesn't count as a change.
  const before = await stored(anna);
  // Sent after the snapshot, so if the message leaves a trace in the storage while the decoy is
  // open, the comparison below finds it.
  await write(ben, "rendezvous is off");
  const walk = await pressEverything(anna, { texts: [...SECRETS, annaId, benId], ...share });
  expect(walk.found).toEqual([]);
  expect(await notifications(anna)).toEqual([]);
  expect(await anna.title()).not.toMatch(/\d/); // of unread messages
  const after = await stored(anna);
  // The names come from both snapshots, since a record may have been added or removed as well as
  // changed: one that is missing on one side is undefined there, and so differs.
  const names = Object.keys({ ...before, ...after });
  expect(names.filter((name) => before[name] !== after[name] && !MAY_CHANGE.test(name))).toEqual(
    [],
  );

  // The app was ended and started anew: the lock may not tell either, whatever comes.
  await anna.reload();
  await anna.getByRole("button", { name: "1", exact: true }).waitFor(); // the language may be another
  await write(ben, "rendezvous at nine");
  // The lock shows nothing, so the store is asked whether the message has come. Without that, a
  // missing notification would prove nothing.
  await anna.waitForFunction(() => {
    const { previews } = inApp<typeof useMessages>("useMessages").getState();
    return Object.values(previews).some(({ body }) => body === "rendezvous at nine");
  });
  // There is no event for something that doesn't happen; half a second gives a late notification
  // time to appear.
  await anna.waitForTimeout(500);
  expect(await notifications(anna)).toEqual([]);
  expect(await anna.title()).not.toMatch(/\d/);
  await type(anna, PIN);
  await anna.getByText("rendezvous at nine").waitFor();
  // With the real profile open the number does come, so the checks for its absence had something
  // to find.
  await anna.waitForFunction(() => /\d/.test(document.title));
  return walk;
}

test.concurrent("nothing in the decoy tells of the real profile, whatever is pressed", async () => {
  const walks = await Promise.all([0, 1].map((turn) => walkThroughDecoy({ turn, phones: 2 })));
  // A walk that got stuck on its first screen would find no secret either. These sums over both
  // walks make sure that enough was opened and pressed.
  expect(walks.flatMap(({ opened }) => opened).length).toBeGreaterThan(30);
  expect(walks.reduce((sum, { presses }) => sum + presses, 0)).toBeGreaterThan(200);
});

test.concurrent("a locked phone offers no dialog that was open, and tells nothing that came meanwhile", async () => {
  const anna = await openPhone(network.addresses[1]);
  await takeIdentity(anna, "Anna");
  await setPins(anna);
  await anna.goBack();
  await press(anna, /^Encrypted backup/);
  await press(anna, "Create encrypted backup");
  await confirmAsOwner(anna);
  await anna.getByLabel("Passphrase", { exact: true }).fill("a horse in the rain");
  await anna.getByLabel("Repeat passphrase").fill("another one");
  const confirm = anna.getByRole("button", { name: "Encrypt & export" });
  await leaveAndReturn(anna);
  await anna.getByText("Enter your PIN").waitFor();
  // The lock has to keep a real click from getting through. One second replaces the much longer
  // default timeout, as failure is what's expected.
  await expect(confirm.click({ timeout: 1_000 })).rejects.toThrow();
  // An event sent this way skips the check whether the button is visible and uncovered, so it can
  // reach a dialog beneath the lock. The button may also be gone, which is fine.
  await confirm.dispatchEvent("click").catch(() => {}); // as if it had been pressed just before
  await anna.waitForTimeout(500);
  // The two passphrases differ, so the press leads to this notice, which may not show before the
  // PIN is entered.
  expect(await anna.getByText("Passphrases do not match").count()).toBe(0);

  await type(anna, PIN);
  // The notice was held back, not lost: it appears as soon as the real profile is open.
  await anna.getByText("Passphrases do not match").waitFor();
  await press(anna, "OK");
  await press(anna, "Cancel");
  await anna.goBack();

  await press(anna, /^Invite a friend/);
  await anna.getByText("Invite without my ID").waitFor();
  await leaveAndReturn(anna);
  // This time the decoy is opened while a dialog of the real profile was showing, and that dialog
  // has to be gone.
  await type(anna, DECOY_PIN);
  await anna.getByText("sofia.lopez").waitFor();
  expect(await anna.getByText("Invite without my ID").count()).toBe(0);
});

test.concurrent("no link opens the lock", async () => {
  const address = network.addresses[0] ?? "";
  const anna = await openPhone(address);
  const orvelId = await takeIdentity(anna, "Anna");
  const key = await anna.evaluate(
    () => inApp<typeof useIdentity>("useIdentity").getState().identity?.publicKeyB64 ?? "",
  );
  await setPins(anna);
  // A group link, a contact link with the phone's own ID and key, and a panic link with an
  // invented token. The key is encoded because Base64 may contain a slash, which would split the
  // link in the wrong place.
  const links = [
    `g#v1/group_0/Friends/${orvelId}`,
    `a#v1/${orvelId}/${encodeURIComponent(key)}`,
    "a#panic?token=token&sig=none",
  ];
  for (const link of links) {
    // Going to an address that differs only after the `#` wouldn't load the page anew. The blank
    // page in between gives each link a fresh start, and with it a closed lock.
    await anna.goto("about:blank");
    await anna.goto(`${address}/${link}`);
    await anna.getByText("Enter your PIN").waitFor();
    // Gives the link a second to take effect, in case it opens something late.
    await anna.waitForTimeout(1_000);
    await type(anna, PIN); // only possible while nothing lies over it
    await anna.getByText("Enter your PIN").waitFor({ state: "detached" });
  }
});
