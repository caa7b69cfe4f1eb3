import type { Message } from "@/types/message";
import type { Person } from "./person";

/** What must be true of the chats. A fault is told in one line. */

type Shown = Pick<Message, "id" | "body">;

const SHOWN_DIFFERENCES = 3;

/** Null when both lists are the same. */
function differenceOf(actual: readonly string[], expected: readonly string[]): string | null {
  const at = expected.findIndex((one, i) => one !== actual[i]);
  if (at < 0 && actual.length <= expected.length) return null;
  const from = at < 0 ? expected.length : at;
  const part = (list: readonly string[]) =>
    list.slice(from, from + SHOWN_DIFFERENCES).join(" | ") || "nothing";
  return `${part(actual)} in place of ${part(expected)}`;
}

/** Of what was there before, as far as it is still shown. */
export function orderFault(before: readonly Shown[], after: readonly Shown[]): string | null {
  const known = (messages: readonly Shown[], others: readonly Shown[]) => {
    const ids = new Set(others.map(({ id }) => id));
    return messages.filter(({ id }) => ids.has(id)).map(({ body }) => body);
  };
  return differenceOf(known(after, before), known(before, after));
}

const numberOf = (text: string): number => Number(text.split(", ")[1]);

/** What somebody has written in a chat, as it stands in both phones. */
async function faultsOf(writer: Person, reader: Person): Promise<string[]> {
  const [sent, received] = await Promise.all([
    writer.phone.app.db.loadMessagesByChat(reader.orvelId),
    reader.phone.app.db.loadMessagesByChat(writer.orvelId),
  ]);
  const own = sent.filter(({ direction }) => direction === "out");
  const texts = own.map(({ body }) => body);
  const inOrder = [...new Set(texts)].sort((a, b) => numberOf(a) - numberOf(b));
  const arrived = received.filter(({ direction }) => direction === "in").map(({ body }) => body);
  const missing = texts.filter((text) => !arrived.includes(text));
  const lost = (writer.written.get(reader) ?? []).filter((text) => !texts.includes(text));
  const unsent = own.filter((one) => ["pending", "failed"].includes(one.deliveryStatus ?? ""));
  const faults = {
    "wrong order in the writer's own chat": differenceOf(texts, inOrder),
    "lost by the writer": differenceOf(lost, []),
    "never arrived": differenceOf(missing, []),
    "arrived otherwise": differenceOf(arrived, texts),
    "not shown as sent": differenceOf(
      unsent.map(({ body, deliveryStatus }) => `${body}: ${deliveryStatus}`),
      [],
    ),
  };
  return Object.entries(faults)
    .filter(([, difference]) => difference !== null)
    .map(([what, difference]) => `${writer.name} to ${reader.name}, ${what}: ${difference}`);
}

export async function faultsIn(people: readonly Person[]): Promise<string[]> {
  const pairs = people.flatMap((writer) => writer.friends.map((reader) => [writer, reader]));
  const faults: string[] = [];
  for (const [writer, reader] of pairs as [Person, Person][]) {
    faults.push(...(await faultsOf(writer, reader)));
  }
  return faults;
}
