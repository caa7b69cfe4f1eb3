/*
 * Exercises the shared building blocks of the screens the way a user meets them: elements are
 * found by role, label or text, then tapped, held or typed into, and the calls that come out are
 * compared. Some tests render the same element again with other props to show what a single prop
 * changes. Sizes, positions and colours are read from the rendered page, so the tests need a real
 * layout; jsdom would report every box as zero high. Menus and sheets are rendered inside the
 * Phone wrapper.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { type ReactElement, useState } from "react";
import { Keyboard } from "react-native";
import { expect, test, vi } from "vitest";
import { pressWithSpaceKey } from "@/platform/spaceKey";
import { VAULT_DARK as t } from "@/theme";
import type { Contact } from "@/types/contact";
import { hold } from "../../test/hold";
import { Phone } from "../../test/renderScreen";
import { AppText } from "./AppText";
import { BottomSheet } from "./BottomSheet";
import { ContactSheet } from "./ContactSheet";
import { FloatingMenu } from "./FloatingMenu";
import { IconButton } from "./IconButton";
import { HoldContext } from "./MessageButton";
import { Modal } from "./Modal";
import { PrimaryButton } from "./PrimaryButton";
import { Row } from "./Row";
import { TextField } from "./TextField";
import { Toggle } from "./Toggle";

test("a disabled button ignores presses", () => {
  const onPress = vi.fn();
  const { rerender } = render(<PrimaryButton t={t} label="Go" onPress={onPress} disabled />);
  fireEvent.click(screen.getByRole("button", { name: "Go" }));
  expect(onPress).not.toHaveBeenCalled();
  // The same button without `disabled` must react to the same click. This shows that the silence
  // before came from the prop and not from a click that missed.
  rerender(<PrimaryButton t={t} label="Go" onPress={onPress} />);
  fireEvent.click(screen.getByRole("button", { name: "Go" }));
  expect(onPress).toHaveBeenCalledOnce();
});

test("a finger that rests on a button in a message does what it does elsewhere on the message", async () => {
  const done: string[] = [];
  // All callbacks write to one list, so the check at the end sees which of them ran and in what
  // order. `void` drops the new length that push returns.
  const note = (what: string) => () => void done.push(what);
  render(
    <HoldContext value={note("menu")}>
      <PrimaryButton t={t} label="Go" onPress={note("Go")} />
      <IconButton t={t} icon="X" label="Close" onPress={note("Close")} />
    </HoldContext>,
  );
  // The holds are awaited one after the other, as two fingers at once would be another case.
  for (const name of ["Go", "Close"]) await hold(screen.getByRole("button", { name }));
  // One "menu" for each button, and neither "Go" nor "Close": a hold goes to the HoldContext and
  // must not count as a press as well.
  expect(done).toEqual(["menu", "menu"]);
});

test("a window that a message has opened is no part of the message", async () => {
  const [openMenu, close] = [vi.fn(), vi.fn()];
  // React context reaches through a window into what it shows, so without a boundary in Modal the
  // button would still find the message's HoldContext and open its menu, as in the test before.
  render(
    <HoldContext value={openMenu}>
      <Modal>
        <IconButton t={t} icon="X" label="Close" onPress={close} />
      </Modal>
    </HoldContext>,
  );
  await hold(screen.getByRole("button", { name: "Close" }));
  // With no message around it, a long hold is an ordinary press: the menu is opened 0 times and
  // the button's own action runs once.
  expect([openMenu.mock.calls.length, close.mock.calls.length]).toEqual([0, 1]);
});

test("only the switch of a toggle reacts, and it asks for the opposite", () => {
  const onChange = vi.fn();
  const { rerender } = render(<Toggle t={t} label="Lock" value={false} onChange={onChange} />);
  // The text beside the switch must stay without effect, so that a tap on it can't change a
  // setting by accident.
  fireEvent.click(screen.getByText("Lock"));
  expect(onChange).not.toHaveBeenCalled();
  const control = screen.getByRole("switch", { name: "Lock" });
  // The switch has to offer at least 44 units of height to a finger, however small it is drawn.
  expect(control.getBoundingClientRect().height).toBeGreaterThanOrEqual(44);
  fireEvent.click(control);
  // The toggle keeps no value of its own: it is given false and asks for true, and the owner
  // decides whether to pass the new value back.
  expect(onChange).toHaveBeenCalledExactlyOnceWith(true);
  rerender(<Toggle t={t} label="Lock" value={false} onChange={onChange} disabled />);
  fireEvent.click(screen.getByRole("switch"));
  // The mock isn't reset, so this one call is still the one from the enabled switch; the click on
  // the disabled one has added none.
  expect(onChange).toHaveBeenCalledOnce();
});

test("a switch answers to the space key", async () => {
  pressWithSpaceKey();
  const onChange = vi.fn();
  render(<Toggle t={t} label="Lock" value={false} onChange={onChange} />);
  // The keyboard types into whatever has the focus, so the switch must have it before the key is
  // pressed.
  screen.getByRole("switch").focus();
  await userEvent.keyboard(" ");
  // Exactly one call matters here: if both the key and a click that follows from it were handled,
  // the switch would go on and straight off again.
  expect(onChange).toHaveBeenCalledExactlyOnceWith(true);
});

test("only a row that does something is a button", () => {
  const { rerender } = render(<Row t={t} label="Key type" />);
  // queryByRole gives null where getByRole would throw, which makes it the one to use for
  // something that must be absent.
  expect(screen.queryByRole("button")).toBeNull();
  rerender(<Row t={t} label="Keys" onPress={() => {}} />);
  expect(screen.getByRole("button", { name: "Keys" })).toBeTruthy();
});

test("a menu closes before its action runs, and its backdrop only closes it", () => {
  // The item and onClose write to the same list, as two separate mocks would not show as plainly
  // which came first.
  const calls: string[] = [];
  const item = { key: "pin", label: "Pin", onPress: () => calls.push("pin") };
  const onClose = () => calls.push("close");
  const menu = <FloatingMenu t={t} visible onClose={onClose} title="Alice" items={[item]} />;
  render(menu, { wrapper: Phone });
  fireEvent.click(screen.getByText("Alice"));
  // A tap on the title is neither a choice nor a tap beside the menu, so it must not close it.
  expect(calls).toEqual([]);
  fireEvent.click(screen.getByRole("button", { name: "Pin" }));
  // Closing comes first, so that whatever the action opens isn't met by a menu that is still open.
  expect(calls).toEqual(["close", "pin"]);
  // onClose only takes a note and `visible` stays true, so the menu is still there and its
  // backdrop can be tapped after the item.
  fireEvent.click(screen.getByRole("button", { name: "Close menu" }));
  expect(calls).toEqual(["close", "pin", "close"]);
});

/**
 * The cast lets a contact pass with just these fields. A component that starts to read another one
 * gets undefined here, and the field has to be added.
 */
const emil = { orvelId: "CRV-1", publicKeyB64: "", name: "Emil" } as Contact;

// Each row holds the name of a button and a function that draws it around a given onPress, so
// every case gets a fresh mock. For ContactSheet the press arrives through onPick, and its button
// is named after the title and the contact: "To: Emil".
test.each<[string, (onPress: () => void) => ReactElement]>([
  ["Go", (onPress) => <PrimaryButton t={t} label="Go" onPress={onPress} />],
  [
    "Pin",
    (onPress) => (
      <FloatingMenu
        {...{ t, visible: true, onClose: () => {} }}
        items={[{ key: "pin", label: "Pin", onPress }]}
      />
    ),
  ],
  [
    "To: Emil",
    (onPress) => (
      <ContactSheet
        {...{ t, visible: true, title: "To", contacts: [emil], emptyText: "", query: "" }}
        {...{ onQuery: () => {}, onClose: () => {}, onPick: onPress, trailing: () => null }}
      />
    ),
  ],
])("of two taps on %s that have waited, one counts", (name, draw) => {
  const onPress = vi.fn();
  render(draw(onPress), { wrapper: Phone });
  const button = screen.getByRole("button", { name });
  // Both clicks come in one synchronous act, so no timer, promise or render gets between them,
  // like taps that queued up while the phone was busy. fireEvent would wrap each click in an act
  // of its own and let React render after the first, which is the easier case.
  act(() => {
    button.click();
    button.click();
  });
  expect(onPress).toHaveBeenCalledOnce();
});

/**
 * Holds the text in state, because TextField shows only the value it is given: without an owner
 * that passes it back, typed letters would not stay. `props` is spread in last and brings onSubmit
 * and, on the second render, the error.
 */
function Notes(props: { onSubmit: () => void; error?: string }) {
  const [value, onChange] = useState("");
  const field = { t, value, onChange, ...props };
  return <TextField {...field} multiline label="Notes" placeholder="None" />;
}

test("a text field is known by its label, shows that it is in use, and tells its error", async () => {
  const onSubmit = vi.fn();
  const { rerender } = render(<Notes onSubmit={onSubmit} />);
  const input = screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Notes" });
  const border = () => {
    // The border is drawn by the box two levels above the input. This depends on how TextField
    // nests its views, so it must be adjusted when a layer is added or removed there.
    const box = input.parentElement?.parentElement as HTMLElement;
    return getComputedStyle(box).borderColor;
  };
  // Colour and position are taken before the field is touched, as the measure for the checks after
  // typing, which also gives the field the focus.
  const idle = border();
  const { x, y } = input.getBoundingClientRect();
  // Shift+Enter starts a new line and a plain Enter submits. The second must leave no line break
  // behind, hence "one\ntwo" without one at its end.
  await userEvent.type(input, "one{Shift>}{Enter}{/Shift}two{Enter}");
  expect(input.value).toBe("one\ntwo");
  expect(onSubmit).toHaveBeenCalledOnce();
  // Submitting must not take the focus away, so that the user can go on writing.
  expect(document.activeElement).toBe(input);
  expect(border()).toBe("rgb(91, 242, 185)"); // the accent colour
  // The box may change its colour when in use but not its size: a thicker border, for example,
  // would push the text aside.
  expect(input.getBoundingClientRect()).toMatchObject({ x, y });

  rerender(<Notes onSubmit={onSubmit} error="Too short" />);
  expect(screen.getByRole("alert").textContent).toBe("Too short");
  // The focus has to go first, so that the colour read next is that of the error alone.
  act(() => input.blur());
  // With an error the border takes a third colour, neither the one at rest nor the accent of a
  // field in use.
  expect([idle, "rgb(91, 242, 185)"]).not.toContain(border());
});

test("digits count in fields for PINs and codes, whatever keyboard has written them", () => {
  const onChange = vi.fn();
  render(<TextField t={t} keyboard="digits" label="PIN" value="" onChange={onChange} />);
  // Two sets of digits that look alike but have different code points: the Arabic ones start at
  // U+0660, the Persian ones at U+06F0. A conversion that knows only one of them fails here. Both
  // must arrive as plain ASCII digits, or the same PIN would differ from one keyboard to the next.
  for (const typed of ["١٢٣٤٥٠", "۱۲۳۴۵۰"]) {
    fireEvent.change(screen.getByLabelText("PIN"), { target: { value: typed } });
    expect(onChange).toHaveBeenLastCalledWith("123450");
  }
});

test("a link of others keeps its digits: with those of another script it names another page", () => {
  const onChange = vi.fn();
  // `exact` is the counterpart of `digits` above: the text is handed on unchanged, character for
  // character.
  render(<TextField t={t} keyboard="exact" label="Link" value="" onChange={onChange} />);
  fireEvent.change(screen.getByLabelText("Link"), { target: { value: "https://a.b/۱۳۹۹" } });
  expect(onChange).toHaveBeenCalledWith("https://a.b/۱۳۹۹");
});

test("a label stands in capitals, and only headings are read out as such", () => {
  render(
    <>
      <AppText t={t} kind="label">
        {3} results
      </AppText>
      <AppText t={t} kind="title">
        Search
      </AppText>
    </>,
  );
  // getByText compares the text in the document, which a CSS text-transform would leave in small
  // letters. The capitals must therefore be in the text itself.
  expect(screen.getByText("3 RESULTS")).toBeTruthy();
  expect(screen.getAllByRole("heading").map((text) => text.textContent)).toEqual(["Search"]);
});

const nothing = () => {};

test("a tap beside a sheet closes the keyboard first, and then the sheet", async () => {
  const onClose = vi.fn();
  // The answer of Keyboard.isVisible is set by hand, since the test brings up no on-screen
  // keyboard. The sheet is to decide by it what a tap beside it means.
  const isOpen = vi.spyOn(Keyboard, "isVisible").mockReturnValue(true);
  render(
    <BottomSheet t={t} visible title="Poll" onClose={onClose}>
      <TextField t={t} value="Lunch?" onChange={nothing} />
    </BottomSheet>,
    { wrapper: Phone },
  );
  const field = await screen.findByRole("textbox");
  field.focus();
  // More than one element may carry this label, and the first is the area beside the sheet.
  // getAllByLabelText throws when there is none, so the `if` below only satisfies the compiler and
  // can't skip the tap unnoticed.
  const [beside] = screen.getAllByLabelText("Cancel");
  if (beside) fireEvent.click(beside);
  // The first tap takes the focus from the field and leaves the sheet open, so a tap meant to put
  // the keyboard away doesn't lose what was typed.
  expect(document.activeElement).not.toBe(field);
  expect(onClose).not.toHaveBeenCalled();
  // Nothing but the state of the keyboard changes before the second tap, so it alone makes the
  // difference between the two outcomes.
  isOpen.mockReturnValue(false);
  if (beside) fireEvent.click(beside);
  expect(onClose).toHaveBeenCalledOnce();
  // Keyboard is shared by the whole file, so the real isVisible goes back for the tests that
  // follow.
  isOpen.mockRestore();
});

// Each row gives a name for the test title and a function that draws the thing, all with the title
// "Choose" so that one heading can be looked up in each of them.
test.each<[string, () => ReactElement]>([
  ["a menu", () => <FloatingMenu t={t} visible title="Choose" onClose={nothing} items={[]} />],
  [
    "a sheet",
    () => (
      <BottomSheet t={t} visible title="Choose" onClose={nothing}>
        {null}
      </BottomSheet>
    ),
  ],
  [
    "the list of contacts",
    () => (
      <ContactSheet
        t={t}
        visible
        title="Choose"
        contacts={[]}
        emptyText=""
        query=""
        onQuery={nothing}
        onClose={nothing}
        onPick={nothing}
        trailing={() => null}
      />
    ),
  ],
])("a double tap on what opens %s chooses nothing in it", async (_what, sheet) => {
  render(sheet(), { wrapper: Phone });
  // pointer-events is inherited in CSS, so the heading tells whether the layer around it takes
  // touches. It is a function because the value has to be read anew each time.
  const touches = () => getComputedStyle(screen.getByRole("heading")).pointerEvents;
  // Read directly after the render, before any time has passed: the second tap of a double tap
  // would land on an entry that has just appeared under the finger.
  expect(touches()).toBe("none"); // it is still coming up
  // waitFor asks repeatedly until touches are let through, so the test doesn't depend on the exact
  // length of the opening. It also makes sure that the layer doesn't stay closed to touches for
  // good.
  await waitFor(() => expect(touches()).toBe("auto"));
});
