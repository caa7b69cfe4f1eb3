/*
 * Checks the plain first page through what a user sees and does, with a database that can be made
 * to fail. The tests cover an identity that can't be read, a text whose receiver must not change
 * while it is being written, and a text that couldn't be sent. Results are read from the screen or
 * from the stored messages.
 */
import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { loadMessagesByChat } from "@/db/local";
import { setFault } from "@/platform/faults";
import { useIdentity } from "@/store/identity";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { FirstScreen } from "./FirstScreen";

// The fault outlives a test that stops halfway, and would then fail the ones after it.
afterEach(() => setFault("sqlite", null));

test("an identity that couldn't be read isn't replaced by a new one, and can be read again", async () => {
  const { identity } = await renderScreen(async () => {
    // Set before hydrate, so that this very read fails and the page is drawn with the error
    // already in the store.
    setFault("sqlite", "fail");
    await useIdentity.getState().hydrate();
    return <FirstScreen />;
  });
  // Compares the whole list of buttons, so an added one for creating an identity would fail the
  // test too.
  expect(screen.getAllByRole("button").map((button) => button.textContent)).toEqual(["Retry"]);
  setFault("sqlite", null);
  await userEvent.click(screen.getByRole("button", { name: "Retry" }));
  // The id must be that of the identity made at the start, not just some id.
  expect((await screen.findByTestId("own-id")).textContent).toBe(identity.orvelId);
});

test("a message goes to the one it was begun for, whoever writes meanwhile", async () => {
  await renderScreen(<FirstScreen />);
  const ben = await addPerson("Ben");
  const text = await screen.findByPlaceholderText("Encrypted message…");
  await userEvent.type(text, "Hello");
  // Arrives while "Hello" is unsent, which is when the page could switch to the newer contact.
  const carl = await addPerson("Carl");
  // Shift with Enter breaks the line and Enter alone sends, so "Hello" becomes "Hello\nBen".
  await userEvent.type(text, "{Shift>}{Enter}{/Shift}Ben{Enter}");

  const sent = { body: "Hello\nBen", direction: "out", deliveryStatus: "pending" };
  await vi.waitFor(async () => {
    expect(await loadMessagesByChat(ben.orvelId)).toMatchObject([sent]);
  });
  // Asked only after Ben's message is stored; earlier, an empty list would prove nothing.
  expect(await loadMessagesByChat(carl.orvelId)).toEqual([]);
  expect(screen.getByTestId("message").textContent).toContain("Hello");
});

test("a text stays in the field, and the field in use, when its receiver isn't found", async () => {
  await renderScreen(<FirstScreen />);
  await userEvent.type(screen.getByLabelText("Contact"), "AAA-BBBB-CCCC");
  const text = screen.getByPlaceholderText<HTMLTextAreaElement>("Encrypted message…");
  await userEvent.type(text, "Hello{Enter}");
  expect((await screen.findByRole("alert")).textContent).toContain("Could not connect");
  expect(text.value).toBe("Hello");
  // The field must keep the focus although the sending failed, so that the user can correct and
  // send again.
  expect(document.activeElement).toBe(text);
});
