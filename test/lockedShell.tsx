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

export async function unlock(pin: string): Promise<void> {
  for (const digit of pin) {
    await act(async () => fireEvent.click(screen.getByRole("button", { name: digit })));
  }
  await waitFor(() => {
    if (screen.queryByText(QUESTION)) throw new Error("still locked");
  });
}

/** The user leaves the app, comes back after `away`, and finds it locked. */
export async function leaveAndReturn(away: () => unknown = () => {}): Promise<void> {
  await act(() => usePreferences.getState().set("lockTimeoutMin", 0));
  const isHidden = vi.spyOn(document, "hidden", "get");
  const show = (isShown: boolean) => {
    isHidden.mockReturnValue(!isShown);
    document.dispatchEvent(new Event("visibilitychange"));
  };
  act(() => show(false));
  await act(async () => void (await away()));
  act(() => show(true));
  isHidden.mockRestore();
  await screen.findByText(QUESTION);
}
