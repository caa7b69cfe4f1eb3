import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { setBiometrics } from "@/platform/biometrics/index.web";
import { loadAttemptsState, resetAttempts } from "@/store/lock/attempts";
import { type PanicConfig, updatePanicConfig } from "@/store/lock/panicConfig";
import { DURESS_PIN_SALT, hashPinWithSalt, setPIN } from "@/store/lock/pin";
import { usePreferences } from "@/store/preferences";
import { pause } from "@/utils/pause";
import { renderScreen } from "../../../test/renderScreen";
import { LockScreen } from "./LockScreen";

const PIN = "123456";

const type = async (pin: string) => {
  await pause(50); // whatever was typed before has been dealt with
  for (const digit of pin) {
    await act(async () => fireEvent.click(screen.getByRole("button", { name: digit })));
  }
};

async function open(pin?: string, config: Partial<PanicConfig> = {}) {
  const leads = { onUnlock: vi.fn(), onPanic: vi.fn() };
  const drawn = await renderScreen(async () => {
    if (pin) await setPIN(pin);
    await updatePanicConfig(config);
    return <LockScreen {...leads} />;
  });
  if (pin) await screen.findByText("Enter your PIN");
  return { ...leads, ...drawn };
}

test("wrong PINs are counted and then make wait, also somebody who comes back", async () => {
  const { rerender, onUnlock } = await open(PIN);
  for (const left of [/4 attempts/, /3 attempts/, /2 attempts/, /1 attempt /, /again in 0:/]) {
    await type("111111");
    await screen.findByText(left);
  }
  await type(PIN);
  expect(screen.getByLabelText("0/6")).toBeTruthy(); // nothing can be typed
  expect((await loadAttemptsState()).count).toBe(5);
  rerender(<LockScreen key="again" onUnlock={onUnlock} onPanic={() => {}} />);
  await screen.findByText(/again in 0:/);

  await resetAttempts();
  rerender(<LockScreen key="later" onUnlock={onUnlock} onPanic={() => {}} />);
  await screen.findByText("Enter your PIN");
  await pause(100); // it is still reading how often
  await type(PIN);
  await waitFor(() => expect(onUnlock).toHaveBeenCalledOnce());
});

test("the decoy's PIN opens the decoy, and the user's the way back", async () => {
  const pinHash = await hashPinWithSalt("654321", DURESS_PIN_SALT);
  const { onUnlock } = await open(PIN, { pinHash, pinLength: 6, duressPin: true });
  await type("654321");
  await waitFor(() => expect(onUnlock).toHaveBeenCalledOnce());
  expect(usePreferences.getState().duressActive).toBe(true);
  await type(PIN);
  await waitFor(() => expect(onUnlock).toHaveBeenCalledTimes(2));
  expect(usePreferences.getState().duressActive).toBe(false);
});

test("three taps on the mark erase everything, if that was chosen", async () => {
  const { onPanic } = await open(PIN, { gesture: "tap" });
  await pause(100); // the settings are being read
  const mark = screen.getByTestId("lock-mark");
  fireEvent.click(mark);
  fireEvent.click(mark);
  expect(onPanic).not.toHaveBeenCalled();
  fireEvent.click(mark);
  expect(onPanic).toHaveBeenCalledOnce();
});

test("without a PIN a finger is asked for at once", async () => {
  setBiometrics({ kind: "fingerprint", outcome: "ok" });
  const { onUnlock } = await open();
  await screen.findByText("Unlocked ✓");
  await waitFor(() => expect(onUnlock).toHaveBeenCalledOnce());
});
