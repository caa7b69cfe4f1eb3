/*
 * Measures in a real layout where the letters of a rendered link end up. Each body tries to turn
 * the direction of the text, and the first letter of the link must still stand left of its last
 * one.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { VAULT_DARK } from "@/theme";
import { MarkedText } from "./MarkedText";

/**
 * A range around one character gives that character's box as drawn, whatever its order in the
 * string.
 */
const leftOf = (node: Node, at: number): number => {
  const range = document.createRange();
  range.setStart(node, at);
  range.setEnd(node, at + 1);
  return range.getBoundingClientRect().left;
};

test.each([
  ["between right-to-left words", "שלום https://a.example/א/b.example שלום"],
  ["behind characters that turn what follows", `${"\u202e".repeat(130)}https://moc.live/b.example`],
])("a link %s begins with its host", (_, body) => {
  render(<MarkedText t={VAULT_DARK} body={body} />);
  const letters = screen.getByRole("link").firstChild as Text;
  const end = letters.length - 1;
  expect(leftOf(letters, 0)).toBeLessThan(leftOf(letters, end));
});
