/*
 * Runs the repair of broken sessions against a fake relay, with two profiles that share a contact.
 * It shows that the recovery window and the limit on attempts are kept for each profile apart.
 * `use` has to come before each step, since that state is looked up for the active profile.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { deleteIdentitySlot } from "@/db/local";
import { findContact } from "@/store/contacts";
import type { Contact } from "@/types/contact";
import { introduce, newPerson, type Person, send, startFakeRelay, use } from "../../../test/people";
import { cancelOutboxScheduler, directJob, storeAndSend } from "../outbox";
import { tryRecoverDesync } from "./recovery";
import { isInRecovery } from "./recoveryState";

/** Two profiles of one phone, and a contact of both, who opens broken sessions anew. */
let own: Person;
let other: Person;
let peer: Person;

beforeEach(async () => {
  startFakeRelay();
  const people = [await newPerson(), await newPerson(), await newPerson()];
  // The greatest Orvel ID goes to `peer`, so neither profile is the initiator and both take the
  // path of nudges.
  people.sort((a, b) => (a.identity.orvelId < b.identity.orvelId ? -1 : 1));
  [own, other, peer] = people as [Person, Person, Person];
  // Leaves each profile a stored session, which the nudge is written in.
  for (const profile of [own, other]) {
    await introduce(profile, peer);
    await send(profile, peer, "hello");
  }
  peer.waiting.length = 0;
});
afterEach(() => {
  cancelOutboxScheduler();
  vi.useRealTimers();
});

const contactOf = async () => (await findContact(peer.identity.orvelId)) as Contact;

/**
 * A creation time of 0 passes the minimum age of 30 seconds, so only the limit on attempts can
 * refuse.
 */
async function repair(profile: Person): Promise<boolean> {
  await use(profile);
  return tryRecoverDesync(await contactOf(), { createdAtMs: 0 }, profile.identity);
}

async function write(profile: Person, text: string): Promise<string> {
  await use(profile);
  return storeAndSend(
    directJob(text, await contactOf(), `{"text":"${text}"}`),
    profile.identity,
    {},
  );
}

it("holds back the texts of its own profile only, and ends with that", async () => {
  expect(await repair(own)).toBe(true);
  expect(await write(own, "waits")).toBe("queued");
  expect(await write(other, "goes")).toBe("sent");

  await deleteIdentitySlot(own.slot);
  await use(own);
  expect(isInRecovery(peer.identity.orvelId)).toBe(false);
});

it("is tried once a minute in each profile", async () => {
  // Only the date is faked, so real timers still run while the clock stands still between the
  // calls.
  vi.useFakeTimers({ toFake: ["Date"] });
  expect([await repair(own), await repair(own), await repair(other)]).toEqual([true, false, true]);
  vi.setSystemTime(Date.now() + 59_000);
  expect(await repair(own)).toBe(false);
  // Now 60,000 ms after the first attempt, which is just enough. The refused attempts in between
  // didn't start the minute anew.
  vi.setSystemTime(Date.now() + 1_000);
  expect(await repair(own)).toBe(true);
});
