import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { pause } from "@/platform/time/pause";
import { loadAttemptsState } from "@/store/lock/attempts";
import { updatePanicConfig } from "@/store/lock/panicConfig";
import { DECOY_PIN, PIN, renderLocked, unlock } from "../../test/lockedShell";
import { push } from "./navigation";

const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));

/** Where a grave step asks for it. */
async function answer(pin: string): Promise<void> {
  const field = await screen.findByLabelText("Enter your app PIN to continue.");
  fireEvent.change(field, { target: { value: pin } });
  await pause(100); // what was typed is taken over
  await press("Confirm");
}

async function answerWrongly(pins: readonly string[]): Promise<void> {
  for (const pin of pins) {
    await answer(pin);
    await screen.findByText("Wrong PIN.");
  }
}

test("who guesses the PIN in the open app finds it locked, and nothing is wiped", async () => {
  await renderLocked(() => updatePanicConfig({ autoWipe: true }));
  await unlock(PIN);
  act(() => push({ name: "lockConfig" }));
  await press("Change PIN");
  await answerWrongly(["111111", "222222", "333333", "444444"]);
  await answer(PIN); // it was the owner after all
  await screen.findByText("Enter a 6-digit PIN");
  await press("Cancel");

  await press("Delete PIN");
  await answerWrongly(["111111", DECOY_PIN]);
  await press("Cancel");
  await waitFor(() => expect(screen.queryByText("Confirm it's you")).toBeNull());
  await press("Change PIN");
  await answerWrongly(["333333", "444444"]);
  await answer("555555");
  await screen.findByText("Enter your PIN");
  expect(await loadAttemptsState()).toMatchObject({ count: 0 });
  await unlock(PIN);
  await screen.findByText("Change PIN"); // where they were
  expect(screen.queryByText("Confirm it's you")).toBeNull();
});
