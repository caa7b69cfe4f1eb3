/*
 * Checks which sound a call makes as the app is moved between the screen, the lock and the
 * background. `ring` hands the app an invitation as if Ben had called, `phone` records what would
 * be heard, and `rings` waits until that is the one sound expected. The tests share one app and
 * run in order: afterEach ends the call and empties the record, but the lock, the background and
 * the closed window carry over. Two sources take turns: the page's own sound and the
 * notification's.
 */
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeAll, expect, test } from "vitest";
import type { endCall } from "@/calls/oneToOne/ending";
import type { takeInvite } from "@/calls/oneToOne/incoming";
import type { createIdentity } from "@/crypto/identity";
import type { noteDecoyOpened } from "@/db/decoyData";
import type { showMissedCallNotification } from "@/notifications/push/calls";
import type { isConnected } from "@/socket/relaySocket";
import type { useContacts } from "@/store/contacts";
import type { useIdentity } from "@/store/identity";
import type { setPIN } from "@/store/lock/pin";
import type { usePreferences } from "@/store/preferences";
import { until } from "../phones/until";
import { createHearing } from "./hearing";
import type { AndroidApp } from "./phone";
import { shows, startOnline, takeIdentity } from "./started";

/** What people hear of somebody who calls. */

/** Of digits that nothing else on screen shows. */
const PIN = "7890";
const CALLER_WAITS_S = 45;
/** A return has been drawn by then, and what it shows has begun to ring. */
const SETTLED_MS = 500;
const PRESS_MS = 100;

/**
 * What the call's page plays by itself, inside the app.
 */
const PAGE = "page: assets_sounds_call_incoming";
/**
 * What the notification plays, outside the app's pages.
 */
const TELEPHONE = "call_ringing.mp3";

let app: AndroidApp;
let benId = "";
const phone = createHearing();
/**
 * An exact match is needed, so two sounds at once fail as well as a wrong one. With null it waits
 * for silence.
 */
const rings = (sound: string | null) =>
  until(() => {
    expect(phone.heard()).toEqual(sound ? [sound] : []);
    return true;
  });

/**
 * Leaves out notifications with another sound, such as the one for a missed call, so its length
 * counts how often the ringing was posted.
 */
const ringings = () => phone.log.filter(({ sound }) => sound === TELEPHONE);

beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
  await until(app.inApp<typeof isConnected>("isConnected")); // before that no notification has a sound
  const ben = app.inApp<typeof createIdentity>("createIdentity")("self");
  benId = ben.orvelId;
  const contacts = app.inApp<typeof useContacts>("useContacts").getState();
  await contacts.addFromQR(benId, ben.publicKeyB64, "Ben");
  const preferences = app.inApp<typeof usePreferences>("usePreferences").getState();
  await app.inApp<typeof setPIN>("setPIN")(PIN);
  await preferences.set("appLockEnabled", true);
  // With no minutes of grace, each return from the background asks for the PIN.
  await preferences.set("lockTimeoutMin", 0);
});

// The record is emptied last, after silence has come, so that the end of one call can't be counted
// in the next test. It is emptied in place because `phone` goes on writing to the same array.
afterEach(async () => {
  app.inApp<typeof endCall>("endCall")("no_answer");
  await rings(null);
  phone.log.length = 0;
});

/**
 * Gives each call an id of its own, so that none is taken for one that has already ended.
 */
let calls = 0;
function ring(): void {
  const { identity } = app.inApp<typeof useIdentity>("useIdentity").getState();
  if (!identity) throw new Error("the phone is new");
  // Called directly, without a relay or a second phone in between.
  app.inApp<typeof takeInvite>("takeInvite")(
    {
      ...{ from: benId, media: "audio", offer: "{}", namesCallee: true, ts: Date.now() },
      ...{ callId: `call ${calls++}`, callKey: new Uint8Array(32) },
    },
    identity,
  );
}

/** To the PIN. */
async function comeBack(): Promise<void> {
  phone.move(app, "active");
  await pause(SETTLED_MS);
  await shows(app, "Enter your PIN");
}
async function leaveAndComeBack(): Promise<void> {
  phone.move(app, "background");
  await comeBack();
}

/** As fast as a finger. */
async function enterPin(): Promise<void> {
  // Entering it takes about 400 ms, as there is a pause after each of the four digits.
  for (const digit of PIN) {
    app.press(digit);
    await pause(PRESS_MS);
  }
}

test("on screen a call's page rings, and where that can't be seen a notification, as long as the caller waits", async () => {
  ring();
  await rings(PAGE);
  // While the page could be seen, no notification may have rung beside it.
  expect(ringings()).toEqual([]);
  phone.move(app, "background");
  await rings(TELEPHONE);
  // With a precision of 0, closeTo allows a difference of less than half a second: 44.5 to 45.5
  // for the sound, 42.5 to 43.5 for the vibration.
  expect(ringings()).toEqual([
    {
      sound: TELEPHONE,
      seconds: expect.closeTo(CALLER_WAITS_S, 0),
      vibratesForS: expect.closeTo(CALLER_WAITS_S - 2, 0), // its last pause
      as: "telephone",
    },
  ]);
  // The return brings the lock, and changes nothing.
  await comeBack();
  expect(phone.heard()).toEqual([TELEPHONE]);
  // Still one entry, so the notification rang on and wasn't posted a second time.
  expect(ringings()).toHaveLength(1);
  await enterPin();
  // Once the PIN has uncovered the page, the sound passes from the notification to it.
  await rings(PAGE);
});

test("a call that comes while the app asks for its PIN rings, and nothing else ends that", async () => {
  await leaveAndComeBack();
  ring();
  await rings(TELEPHONE);
  // Belongs to another call, so it mustn't silence the one that rings.
  await app.inApp<typeof showMissedCallNotification>("showMissedCallNotification")(
    benId,
    "Ben",
    "another call",
  );
  // The ringing notification and the missed call's are both up by now, and only then is it worth
  // checking what is heard.
  await until(() => phone.titles().length === 2);
  phone.move(app, "background");
  await pause(SETTLED_MS);
  expect(phone.heard()).toEqual([TELEPHONE]);
  expect(ringings()).toHaveLength(1);
  await comeBack();
  await enterPin();
  await rings(PAGE);
});

test("nothing rings while the decoy was opened last, until the own PIN is entered", async () => {
  await leaveAndComeBack();
  await app.inApp<typeof noteDecoyOpened>("noteDecoyOpened")();
  ring();
  // Silence can't be waited for with rings(null), which would be content at once, before a wrong
  // sound had time to begin.
  await pause(SETTLED_MS);
  phone.move(app, "background");
  await pause(SETTLED_MS);
  expect(phone.heard()).toEqual([]);
  await comeBack();
  await enterPin();
  // The call was held back and not dropped: it still rings after the own PIN.
  await rings(PAGE);
});

test("an app without a window rings", async () => {
  phone.move(app, "background");
  // No later step opens a window again, so this test has to stay the last.
  app.closeWindow(1);
  ring();
  await rings(TELEPHONE);
});
