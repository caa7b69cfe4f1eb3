/*
 * Plays through the cases in which the app must lock, or stay locked, although a PIN was entered:
 * guesses inside the open app, and a PIN whose check overlaps with leaving and returning. The
 * tests work on the rendered app and judge by the texts it shows, along with the stored attempts
 * and preferences.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { pause } from "@/platform/time/pause";
import { loadAttemptsState } from "@/store/lock/attempts";
import { updatePanicConfig } from "@/store/lock/panicConfig";
import { usePreferences } from "@/store/preferences";
import {
  DECOY_PIN,
  leaveAndReturn,
  PIN,
  renderLocked,
  showApp,
  typePin,
  unlock,
} from "../../test/lockedShell";
import { push } from "./navigation";

const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));

/** Where a grave step asks for it. */
async function answer(pin: string): Promise<void> {
  const field = await screen.findByLabelText("Enter your app PIN to continue.");
  fireEvent.change(field, { target: { value: pin } });
  await pause(100); // what was typed is taken over
  await press("Confirm");
}

/**
 * Waits for the refusal after each PIN, so that every guess is counted before the next is typed.
 */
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
  // Four wrong ones are still allowed; the right PIN after them sets the count back.
  await answerWrongly(["111111", "222222", "333333", "444444"]);
  await answer(PIN); // it was the owner after all
  await screen.findByText("Enter a 6-digit PIN");
  await press("Cancel");

  await press("Delete PIN");
  // The decoy's PIN counts as wrong here. Cancelling doesn't clear the count: these two, the two
  // below and "555555" make five, and the fifth locks the app.
  await answerWrongly(["111111", DECOY_PIN]);
  await press("Cancel");
  await waitFor(() => expect(screen.queryByText("Confirm it's you")).toBeNull());
  await press("Change PIN");
  await answerWrongly(["333333", "444444"]);
  await answer("555555");
  await screen.findByText("Enter your PIN");
  // Guesses inside the app aren't added to the attempts of the lock screen, so the automatic wipe
  // set above isn't set off.
  expect(await loadAttemptsState()).toMatchObject({ count: 0 });
  await unlock(PIN);
  await screen.findByText("Change PIN"); // where they were
  // The screen below is kept, but the question for the PIN must not be waiting there.
  expect(screen.queryByText("Confirm it's you")).toBeNull();
});

test("who leaves while the PIN still leads from the decoy to the rest finds the app locked", async () => {
  await renderLocked(() => usePreferences.getState().set("hideRecents", false));
  await unlock(DECOY_PIN);
  await leaveAndReturn();
  await typePin(PIN);
  // The app is left before the check of the PIN has ended. The lock goes and the decoy ends while
  // nobody is looking, so the return has to lock anew.
  showApp(false);
  await waitFor(() => expect(screen.queryByText("Enter your PIN")).toBeNull());
  expect(usePreferences.getState().duressActive).toBe(false);
  showApp(true);
  await screen.findByText("Enter your PIN");
});

test("a PIN that was still being checked when the app locked anew doesn't open it", async () => {
  await renderLocked(() => usePreferences.getState().set("hideRecents", false));
  await typePin(PIN);
  // Leaving and returning during the check sets a new lock, and the result for the old one no
  // longer opens it.
  showApp(false);
  showApp(true);
  await screen.findByLabelText("0/6"); // it has been checked, and the next one can be typed
});
