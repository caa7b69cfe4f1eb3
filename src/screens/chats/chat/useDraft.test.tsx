/*
 * Runs the draft hook through races between a text that is being sent, letters typed meanwhile and
 * a page that is left and opened again. The first two tests go through `comeBack`, so the function
 * under test comes from a hook that is gone and has to find the new field. The other two keep one
 * hook and check the order of calls.
 */
import { act, renderHook } from "@testing-library/react";
import { View } from "react-native";
import { expect, test, vi } from "vitest";
import { useMessages } from "@/store/messages";
import { renderScreen } from "../../../../test/renderScreen";
import { useDraft } from "./useDraft";

// Vitest lifts this above the imports, so the hook is loaded with the flag already set.
vi.mock("@/platform/lateFields", () => ({ FIELDS_CHANGE_LATE: true }));

/** The field of a chat whose page has been left and is open again. Its cursor stands behind the text. */
async function comeBack(begin: (draft: ReturnType<typeof useDraft>) => void) {
  await renderScreen(<View />);
  const before = renderHook(() => useDraft("chat"));
  act(() => begin(before.result.current));
  // Leaving stores the draft, so the second hook begins from stored text.
  await act(async () => before.unmount());
  await untilStored();
  const { result, unmount } = renderHook(() => useDraft("chat"));
  const end = result.current.current().length;
  const selection = { start: end, end };
  act(() => result.current.field.onSelectionChange({ nativeEvent: { selection } } as never));
  return { type: (reported: string) => result.current.field.onChange(reported), leave: unmount };
}
/** What was to be stored before the call. */
const untilStored = () => useMessages.getState().saveDraft("another", "");
const stored = () => useMessages.getState().drafts.chat ?? "";

test("what is typed while a text on its way is being taken out is all that is left", async () => {
  let clear = async () => {};
  const { type, leave } = await comeBack((draft) => {
    draft.write("Hi");
    clear = draft.clearOnceSent();
  });
  await act(async () => {
    const clearing = clear();
    // The report still has the "Hi" that has just been taken out; only "B" may remain.
    type("Hi B");
    await clearing;
  });
  leave();
  await vi.waitFor(() => expect(stored()).toBe("B"));
});

test("what is typed while an unsent text is being put back stands behind it", async () => {
  let giveBack = (_: string) => {};
  const { type, leave } = await comeBack((draft) => {
    draft.write("Hello");
    giveBack = draft.clear();
  });
  await act(async () => {
    giveBack("Hello");
    // Reported without "Hello", as by a field that doesn't show it yet.
    type("x");
  });
  leave();
  await vi.waitFor(() => expect(stored()).toBe("Hello\nx"));
});

test("an unsent text that comes back before one that is on its way stays whole", async () => {
  await renderScreen(<View />);
  const { result } = renderHook(() => useDraft("other"));
  await act(async () => {
    result.current.write("Hello");
    const giveBack = result.current.clear();
    result.current.write("Hi");
    const clear = result.current.clearOnceSent();
    // The field holds "Hello\nHi" from here on. It no longer begins with "Hi", so `clear` cuts
    // nothing off.
    giveBack("Hello");
    await clear();
  });
  expect(result.current.current()).toBe("Hello\nHi");
});

test("a text that is being sent stays stored until its chat has it: the phone may die before", async () => {
  await renderScreen(<View />);
  const { result } = renderHook(() => useDraft("chat"));
  await act(async () => {
    result.current.write("Hello");
    await result.current.save();
    result.current.clear();
  });
  await untilStored();
  expect([result.current.current(), stored()]).toEqual(["", "Hello"]);
  // Stores the empty text now instead of after the delay that `clear` began.
  await act(() => result.current.save());
  expect(stored()).toBe("");
});
