/*
 * Measures how long it takes to switch to a profile full of contacts and messages. It makes a
 * fresh identity, adds a second slot, fills that one, and then goes back and forth between the
 * two. The stored data lands in whichever slot is active, so the switch has to come before the
 * filling.
 */
import { saveContact } from "@/db/local";
import { setFault } from "@/platform/faults";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { CHATS, fillChats } from "./database";
import { type BenchResult, medianMicros } from "./measure";

const CONTACTS = 5_000;
const ROUNDS = 9;

/** To a profile with 5,000 contacts and 100,000 messages, until its chats are there. */
export async function benchProfiles(): Promise<BenchResult[]> {
  setFault("tor", "absent");
  const { createSlot, generate, reset, switchSlot } = useIdentity.getState();
  await reset();
  await generate();
  const large = await createSlot();
  await switchSlot(large);
  await fillChats();
  for (let i = 0; i < CONTACTS; i++) {
    await saveContact({
      orvelId: `chat ${i}`,
      publicKeyB64: `key ${i}`,
      name: `Contact ${i}`,
      verified: true,
      addedAt: i,
    });
  }
  const times: number[] = [];
  for (let i = 0; i < ROUNDS; i++) {
    // Leaving the large profile isn't timed; it makes the next switch load everything anew.
    await switchSlot("self");
    times.push(await medianMicros(() => switchSlot(large), 1));
    // A switch that resolved before its data was loaded would look fast, so wrong counts stop the
    // benchmark.
    const counts = [useContacts.getState().contacts, useMessages.getState().previews];
    const [contacts, chats] = counts.map((list) => Object.keys(list).length);
    if (contacts !== CONTACTS || chats !== CHATS) throw new Error(`${contacts}, ${chats} loaded`);
  }
  await reset();
  setFault("tor", null);
  // The fifth of nine sorted times, so a single slow round doesn't shift the figure.
  const micros = times.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0;
  return [{ name: "a switch, until the chats are there (splash: 850 ms)", micros }];
}
