/*
 * Renders dialog buttons, segments, a toggle and an alert in a narrow browser window, once for
 * each supported language, and expects no word to be split or wider than its room. The check runs
 * on the real layout: `brokenWords` walks the text nodes of the whole page and measures their
 * words. Language, window size and the open alert outlast a single case, so they are put back or
 * closed.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterAll, expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import i18n, { SUPPORTED_LOCALES } from "@/i18n";
import { VAULT_DARK as t } from "@/theme/palettes";
import { Phone } from "../../test/renderScreen";
import { DialogButtons } from "./DialogButtons";
import { Segments } from "./Segments";
import { Toggle } from "./Toggle";
import { themedAlert } from "./themedAlert";

// Vitest hoists this above the imports, so the components get the mocked hook and lay themselves
// out for large text whatever the browser reports.
vi.mock("./useLargeText", () => ({ useLargeText: () => true }));

const nothing = () => {};

afterAll(() => i18n.changeLanguage("en"));

test.each(SUPPORTED_LOCALES)("large letters break no word: %s", async (language) => {
  const { innerWidth, innerHeight } = window;
  // Registered before the resize, so the old size returns even if an expectation fails.
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  await page.viewport(240, 427); // as if letters of a phone that is 360 wide were half as large again
  await i18n.changeLanguage(language);
  const words = (...keys: string[]) => keys.map((key) => ({ value: key, label: i18n.t(key) }));
  const audience = words("profile.all", "profile.contacts", "profile.nobody");
  render(
    <>
      <DialogButtons t={t} onCancel={nothing} onDone={nothing} />
      <Segments t={t} label="" choices={audience} value="" onChange={nothing} />
      <Toggle t={t} icon=" " label={i18n.t("privacy.readReceipts")} value onChange={nothing} />
    </>,
    { wrapper: Phone },
  );
  const [cancel = "", remove = ""] = ["common.cancel", "chat.deleteForAllBtn"].map((key) =>
    i18n.t(key),
  );
  themedAlert("Delete?", undefined, [{ text: cancel }, { text: remove, style: "destructive" }]);
  // The alert appears after a wait. Measuring before it is there would leave its buttons out.
  const button = await screen.findByRole("button", { name: remove });
  expect(brokenWords()).toEqual([]);
  // Closes the alert, and the wait below makes sure that it is gone before the next language is
  // measured.
  fireEvent.click(button);
  await waitFor(() => expect(screen.queryByText("Delete?")).toBeNull());
});

/** Those that begin on one line and end on another, or have no room: a phone breaks them, too. */
function brokenWords(): string[] {
  const broken: string[] = [];
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const holder = node.parentElement?.parentElement;
    if (!holder) continue;
    const { paddingLeft, paddingRight } = getComputedStyle(holder);
    // `clientWidth` includes the padding: 100 with 12 on both sides leaves 76 for a word.
    const room =
      holder.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
    // Words are runs of letters, so a line that ends at a hyphen or a space breaks none. The match
    // index and the range both count UTF-16 units.
    for (const { 0: word, index } of (node.textContent ?? "").matchAll(/\p{L}+/gu)) {
      const range = document.createRange();
      range.setStart(node, index);
      range.setEnd(node, index + word.length);
      // A range has a rectangle per line it touches, so a second one means a split word. Text that
      // isn't laid out has none and passes.
      const [first, ...rest] = range.getClientRects();
      if (rest.length > 0 || (first && first.width > room)) broken.push(word);
    }
  }
  return broken;
}
