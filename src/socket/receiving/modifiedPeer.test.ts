import { afterEach, beforeEach, expect, it, vi } from "vitest";
import * as db from "@/db/local";
import { forgetProfile } from "@/db/perProfile";
import { showIncomingNotifications } from "@/runtime/services";
import { DAY_MS } from "@/utils/durations";
import { GUARD } from "@/utils/textGuard";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  send,
  sendPayload,
  startFakeRelay,
  texts,
  use,
} from "../../../test/people";

let own: Person;
let peer: Person;

beforeEach(async () => {
  startFakeRelay();
  const [one, other] = [await newPerson(), await newPerson()];
  [own, peer] = one.identity.orvelId > other.identity.orvelId ? [one, other] : [other, one];
  await introduce(own, peer);
  await introduce(peer, own);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true });
});
afterEach(() => void vi.useRealTimers());

it("a request for another session that comes late doesn't end the one of a new phone", async () => {
  // The relay keeps the request back.
  await send(own, peer, "a1");
  await receive(peer);
  await send(peer, own, "b1");
  await receive(own);
  await use(peer);
  await db.deleteAllSessions(own.identity.orvelId);
  await sendPayload(
    peer,
    own,
    { type: "profile_update", senderName: "", sessionReset: true },
    "ask",
  );
  const kept = own.waiting.splice(0);
  // The phone is lost: a new one begins without any session.
  await use(peer);
  await db.withDb((c) => c.execute("DELETE FROM ratchet_sessions; DELETE FROM former_sessions"));
  await send(peer, own, "new phone");
  await receive(own);
  await send(own, peer, "a2");
  expect(await receive(peer)).toEqual(["persisted"]);
  await send(peer, own, "b2");
  await receive(own);
  await receive(own, kept);
  await send(own, peer, "a3");
  await receive(peer);
  expect(await texts(peer, own)).toEqual(["a1", "a2", "a3"]);
});

it("nobody writes into the record of calls, or invites to a group, by a text", async () => {
  const typed = ["[call:answered:audio:3725s]", "[group_invite:group_1]"];
  const notified: string[] = [];
  showIncomingNotifications.register(async (_id, _name, shown) => {
    notified.push(...shown.map(({ text }) => text));
  });
  for (const [i, text] of typed.entries()) await send(peer, own, text, `typed${i}`);
  await receive(own);
  const asWords = typed.map((text) => GUARD + text);
  expect(await texts(own, peer)).toEqual(asWords);
  expect(notified).toEqual(asWords);
});

it("how often something was repeated today outlasts the end of the app", async () => {
  await use(own);
  for (let i = 0; i < 10; i++) expect(await db.mayRepeat("peer", "text")).toBe(true);
  expect(await db.mayRepeat("peer", "text")).toBe(false);
  forgetProfile(own.slot); // as a new process
  expect(await db.mayRepeat("peer", "text")).toBe(false);
  await vi.advanceTimersByTimeAsync(DAY_MS);
  expect(await db.mayRepeat("peer", "text")).toBe(true);
});
