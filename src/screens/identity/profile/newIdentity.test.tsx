/*
 * Tests that a further identity is announced once it is made, unless the decoy was opened in the
 * meantime. A promise stands in for createSlot and is resolved by hand, so the mode can change
 * while the work is under way.
 */
import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { pause } from "@/platform/time/pause";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { renderScreen } from "../../../../test/renderScreen";
import { askToCreateIdentity } from "./newIdentity";

test.each([false, true])("a new identity is told of, but not in the decoy: %s", async (isDecoy) => {
  await renderScreen(<div />);
  let finish = (_: string) => {};
  // The executor runs at once, so finish is the real resolve before anything calls it.
  const making = new Promise<string>((resolve) => {
    finish = resolve;
  });
  const create = vi.spyOn(useIdentity.getState(), "createSlot").mockReturnValueOnce(making);
  act(askToCreateIdentity);
  fireEvent.click(await screen.findByRole("button", { name: "Add" }));
  await vi.waitFor(() => expect(create).toHaveBeenCalled());
  await act(() => usePreferences.getState().setDuress(isDecoy));
  await act(async () => finish("slot_1"));
  // The notice is missing at first in both cases, so without this wait the decoy case would pass
  // too early.
  await act(() => pause(500)); // it would show by now
  await expect.poll(() => screen.queryByText("Identity created") !== null).toBe(!isDecoy);
  // Closes the notice where there is one; in the decoy the list is empty.
  for (const answer of screen.queryAllByRole("button", { name: "Done" })) fireEvent.click(answer);
  await act(() => usePreferences.getState().setDuress(false));
  create.mockRestore();
});
