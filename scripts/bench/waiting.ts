import { type Phone, startPhone, startPhones } from "../../test/phones/phone";
import { startRelays } from "../../test/phones/relays";
import { until } from "../../test/phones/until";
import { send } from "./engine";
import { type BenchResult, microsOnce } from "./measure";
import { onPhones } from "./onPhones";

const WAITING = 1_000;

/** Texts come while the phone is off. From its start until it has read and stored them all. */
async function readingMicros(anna: Phone, phone: Phone): Promise<number> {
  await anna.app.contacts.addByOrvelId(phone.orvelId);
  await send(anna, phone, "Are you there?");
  await send(phone, anna, "Yes");

  const unread = () => phone.app.db.countUnreadIn(anna.orvelId);
  const before = await unread();
  await phone.stop();
  for (let i = 1; i <= WAITING; i++) await anna.app.write(phone.orvelId, `waiting ${i}`);
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  return microsOnce(async () => {
    await phone.start();
    await until(async () => (await unread()) === before + WAITING);
  });
}

export const benchWaiting = (): Promise<BenchResult[]> =>
  onPhones(async () => {
    const relays = await startRelays({ keepLog: false });
    const [anna, ben] = await startPhones(relays, "Anna", "Ben");
    const cleo = await startPhone({ relays, name: "Cleo", hasSlowStorage: true });
    return [
      {
        name: "1,000 texts read by a phone that was off (aim: 4 s)",
        micros: await readingMicros(anna, ben),
      },
      {
        name: "the same, with 5 to 10 ms for each call of the storage",
        micros: await readingMicros(anna, cleo),
      },
    ];
  });
