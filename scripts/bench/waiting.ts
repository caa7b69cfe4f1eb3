/*
 * Measures how fast a phone catches up on texts that were written while it was off. Anna writes to
 * Ben, whose storage is normal, and to Cleo, whose storage is slow, first directly and then in a
 * group. Each measurement stops the reader, lets Anna write, and times from the restart until the
 * unread count has grown by the number of texts.
 */
import { type Phone, startPhone, startPhones } from "../../test/phones/phone";
import { startRelays } from "../../test/phones/relays";
import { until } from "../../test/phones/until";
import { send } from "./engine";
import { type BenchResult, microsOnce } from "./measure";
import { onPhones } from "./onPhones";

const WAITING = 1_000;
const WAITING_IN_GROUP = 500;

/**
 * A text in each direction, so that the conversation is already running when the measured texts
 * come.
 */
async function introduce(anna: Phone, phone: Phone): Promise<void> {
  await anna.app.contacts.addByOrvelId(phone.orvelId);
  await send(anna, phone, "Are you there?");
  await send(phone, anna, "Yes");
}

/** Texts come while the phone is off. From its start until it has read and stored them all. */
async function readingMicros(
  anna: Phone,
  phone: Phone,
  chatId: string,
  count: number,
  write: (text: string) => Promise<unknown>,
): Promise<number> {
  const unread = () => phone.app.db.countSinceUnread(chatId);
  // The chat may already hold unread texts. With 1 before and 1,000 written, the wait ends at
  // 1,001.
  const before = await unread();
  await phone.stop();
  for (let i = 1; i <= count; i++) await write(`waiting ${i}`);
  // Anna's outbox must be empty before the clock starts, or the figure would include her sending.
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  return microsOnce(async () => {
    await phone.start();
    await until(async () => (await unread()) === before + count);
  });
}

const fromOne = (anna: Phone, phone: Phone): Promise<number> =>
  readingMicros(anna, phone, anna.orvelId, WAITING, (text) => anna.app.write(phone.orvelId, text));

/**
 * The reader must have the group before it is switched off, so this waits for a first text in it.
 * Otherwise joining would be part of the measured time.
 */
async function inGroup(anna: Phone, phone: Phone): Promise<number> {
  const groupId = await anna.app.makeGroup("Friends", [phone.orvelId]);
  await until(async () => (await phone.app.texts(groupId)).length > 0);
  return readingMicros(anna, phone, groupId, WAITING_IN_GROUP, (text) =>
    anna.app.writeToGroup(groupId, text),
  );
}

export const benchWaiting = (): Promise<BenchResult[]> =>
  onPhones(async () => {
    const relays = await startRelays({ keepLog: false });
    const [anna, ben] = await startPhones(relays, "Anna", "Ben");
    const cleo = await startPhone({ relays, name: "Cleo", hasSlowStorage: true });
    for (const phone of [ben, cleo]) await introduce(anna, phone);
    const slowly = "the same, with 5 to 10 ms for each call of the storage";
    // The entries are awaited in turn, so no two phones are measured at the same time. Ben and
    // Cleo are each stopped and restarted twice.
    return [
      {
        name: "1,000 texts read by a phone that was off (aim: 4 s)",
        micros: await fromOne(anna, ben),
      },
      { name: slowly, micros: await fromOne(anna, cleo) },
      { name: "500 texts in a group, read like that", micros: await inGroup(anna, ben) },
      { name: slowly, micros: await inGroup(anna, cleo) },
    ];
  });
