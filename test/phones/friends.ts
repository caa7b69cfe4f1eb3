import { expect } from "vitest";
import { type Phone, startPhone } from "./phone";
import type { Relays } from "./relays";
import { until } from "./until";

export const seesTexts = (phone: Phone, peer: Phone, texts: readonly string[]) =>
  until(async () => {
    expect((await phone.app.texts(peer.orvelId)).sort()).toEqual([...texts].sort());
    return true;
  });

/** Each has read all that the other's phone has sent by itself. */
export const hasCalmedDown = (relays: Relays, ...phones: Phone[]) =>
  until(async () => {
    const counts = await Promise.all(phones.map(({ app }) => app.db.countOutboxJobs()));
    return counts.every((count) => count === 0) && !relays.official.hasMail();
  });

/** Two who know each other, and have written. The first one's Orvel ID is the greater one if `isGreater`. */
export async function startFriends(
  relays: Relays,
  isGreater: boolean,
  lacks?: readonly string[],
): Promise<[Phone, Phone]> {
  const start = (name: string) => startPhone({ relays, name, lacks });
  const [anna, ben] = await Promise.all([start("Anna"), start("Ben")]);
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "hello");
  await seesTexts(ben, anna, ["hello"]);
  await ben.app.write(anna.orvelId, "hi");
  await seesTexts(anna, ben, ["hello", "hi"]);
  await hasCalmedDown(relays, anna, ben);
  return anna.orvelId > ben.orvelId === isGreater ? [anna, ben] : [ben, anna];
}

/** Whose Orvel ID is greater decides which of two sessions holds. */
export const ways = [
  ["the greater ID", true],
  ["the lower ID", false],
] as const;
