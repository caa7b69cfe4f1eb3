import type { Message } from "@/types/message";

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

/** In one line, of what was in a chat before, as far as it is still shown. Null when there is none. */
export function orderFault(before: readonly Shown[], after: readonly Shown[]): string | null {
  const known = (messages: readonly Shown[], others: readonly Shown[]) => {
    const ids = new Set(others.map(({ id }) => id));
    return messages.filter(({ id }) => ids.has(id)).map(({ body }) => body);
  };
  return differenceOf(known(after, before), known(before, after));
}
