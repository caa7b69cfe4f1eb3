/*
 * Times a text between two phones, from writing it until the other phone has it as its newest
 * message. The very first text is timed alone, and the later ones as a median over many rounds,
 * after both sides have written once.
 */
import { type Phone, startPhones } from "../../test/phones/phone";
import { startRelays } from "../../test/phones/relays";
import { type BenchResult, medianMicros, microsOnce } from "./measure";
import { onPhones } from "./onPhones";

const ROUNDS = 200;

/** Ends when it is stored there. */
export async function send(from: Phone, to: Phone, text: string): Promise<void> {
  // Starts to wait before the text is written, so that a quick arrival can't be missed. Each text
  // must differ from the one before, or the wait could end on the old one; hence the number in
  // `text ${i}`.
  const arrival = to.app.isNewest(from.orvelId, text);
  await from.app.write(to.orvelId, text);
  await arrival;
}

/** Two phones over the local relay, which takes its share of the time. */
async function measure(): Promise<BenchResult[]> {
  const relays = await startRelays({ keepLog: false });
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const first = await microsOnce(() => send(anna, ben, "first"));
  await send(ben, anna, "answer");

  const later = await medianMicros((i) => send(anna, ben, `text ${i}`), ROUNDS);
  return [
    { name: "the first text, from one phone to the store of the other", micros: first },
    { name: "a later one", micros: later },
  ];
}

export const benchEngine = (): Promise<BenchResult[]> => onPhones(measure);
