import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { vi } from "vitest";
import type { Identity } from "@/crypto/identity";
import { Shell } from "@/shell/Shell";
import { useGoesOn } from "@/shell/useNetworkError";
import { updatePanicConfig } from "@/store/lock/panicConfig";
import { DURESS_PIN_SALT, hashPinWithSalt, setPIN } from "@/store/lock/pin";
import { usePreferences } from "@/store/preferences";
import { renderScreen } from "./renderScreen";

/** The whole app behind its lock, which the own PIN opens, and the decoy's. */

export const PIN = "123456";
export const DECOY_PIN = "654321";
const QUESTION = "Enter your PIN";

export async function renderLocked(prepare: (identity: Identity) => Promise<unknown>) {
  await renderScreen(async (identity) => {
    await setPIN(PIN);
    const pinHash = await hashPinWithSalt(DECOY_PIN, DURESS_PIN_SALT);
    await updatePanicConfig({ pinHash, pinLength: 6, duressPin: true });
    await usePreferences.getState().set("appLockEnabled", true);
    useGoesOn.setState({ goesOn: true }); // or after seconds a page covers the app: there is no relay
    await prepare(identity);
    return <Shell storage="ready" />;
  });
  await screen.findByText(QUESTION);
}

export async function typePin(pin: string): Promise<void> {
  for (const digit of pin) {
    await act(async () => fireEvent.click(screen.getByRole("button", { name: digit })));
  }
}

export async function unlock(pin: string): Promise<void> {
  await typePin(pin);
  await waitFor(() => {
    if (screen.queryByText(QUESTION)) throw new Error("still locked");
  });
}

/** The user leaves the app, or returns to it. */
export function showApp(isShown: boolean): void {
  const isHidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  if (isShown) isHidden.mockRestore();
  act(() => void document.dispatchEvent(new Event("visibilitychange")));
}

/** The user leaves the app, comes back after `away`, and finds it locked. */
export async function leaveAndReturn(away: () => unknown = () => {}): Promise<void> {
  await act(() => usePreferences.getState().set("lockTimeoutMin", 0));
  showApp(false);
  await act(async () => void (await away()));
  showApp(true);
  await screen.findByText(QUESTION);
}
