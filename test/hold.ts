import { act, fireEvent } from "@testing-library/react";

/** Longer than a finger has to rest. The page itself counts both, so that it may stand still. */
const HOLD_MS = 700;

/** A finger that rests on it. */
export async function hold(element: Element): Promise<void> {
  await act(async () => {}); // what was drawn only now takes no touch yet
  fireEvent.mouseDown(element, { button: 0, buttons: 1 });
  await act(() => new Promise((resolve) => setTimeout(resolve, HOLD_MS)));
  fireEvent.mouseUp(element);
  fireEvent.click(element);
}
