import { type Phone, startPhones } from "../../test/phones/phone";
import { startRelays } from "../../test/phones/relays";
import { endStarted } from "../../test/phones/started";
import { until } from "../../test/phones/until";
import bundleHeavyWork from "../../test/setup.heavy";
import bundlePhones from "../../test/setup.phones";
import { type BenchResult, medianMicros, microsOnce } from "./measure";

const ROUNDS = 200;
const WAITING = 1_000;

async function send(from: Phone, to: Phone, text: string): Promise<void> {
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

  const unread = () => ben.app.db.countUnreadIn(anna.orvelId);
  const read = await unread();
  await ben.stop();
  const sending = await microsOnce(async () => {
    for (let i = 1; i <= WAITING; i++) await anna.app.write(ben.orvelId, `waiting ${i}`);
  });
  const starting = await microsOnce(() => ben.start());
  const draining = await microsOnce(() => until(async () => (await unread()) === read + WAITING));
  return [
    { name: "the first text, from one phone to the store of the other", micros: first },
    { name: "a later one", micros: later },
    { name: "1,000 texts sent to a phone that is off", micros: sending },
    { name: "its start, until it has read them all", micros: starting + draining },
  ];
}

export async function benchEngine(): Promise<BenchResult[]> {
  const removals = [await bundleHeavyWork(), await bundlePhones()];
  try {
    return await measure();
  } finally {
    await endStarted();
    for (const remove of removals) remove();
  }
}
