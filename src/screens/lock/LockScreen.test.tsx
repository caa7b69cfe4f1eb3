/*
 * Drives the whole lock screen in a browser, from taps on the number pad to what ends up in
 * storage. Most cases call open, which stores a PIN, panic settings and earlier failures before
 * drawing, then type digits and wait for the message that tells how many tries or how much time is
 * left. A rerender with a new key stands for somebody who leaves and comes back: the component
 * starts afresh, while storage and module state stay. Faults, mocked clocks and pretended
 * biometrics are put back when a test finishes, as later ones share the same page.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { AccessibilityInfo } from "react-native";
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { noteDecoyOpened } from "@/db/decoyData";
import { readWipeMark } from "@/db/wipe/mark";
import { setBiometrics } from "@/platform/biometrics/index.web";
import { setFault } from "@/platform/faults";
import { pause } from "@/platform/time/pause";
import { useIdentity } from "@/store/identity";
import {
  loadAttemptsState,
  noteOpenedByFinger,
  resetAttempts,
  saveAttemptsState,
} from "@/store/lock/attempts";
import { showReal } from "@/store/lock/modeSwitch";
import { type PanicConfig, updatePanicConfig } from "@/store/lock/panicConfig";
import { DURESS_PIN_SALT, hashPinWithSalt, setPIN } from "@/store/lock/pin";
import { usePreferences } from "@/store/preferences";
import { ss } from "@/utils/secureStore";
import { renderScreen } from "../../../test/renderScreen";
import { LockScreen } from "./LockScreen";

/**
 * Six digits, so the "111111" typed as a wrong PIN has the same length and is checked at its last
 * digit.
 */
const PIN = "123456";

/**
 * Presses one key after another, each within its own act, so that a digit has been rendered before
 * the next one comes.
 */
const type = async (pin: string) => {
  await pause(50); // whatever was typed before has been dealt with
  for (const digit of pin) {
    await act(async () => fireEvent.click(screen.getByRole("button", { name: digit })));
  }
};

/**
 * The order counts: PIN, settings and failures are stored before the screen mounts and reads them.
 * Failures go into both counters, count for the waits and sinceOpened for the wipe. Without a PIN
 * it returns without waiting for the pad.
 */
async function open(pin?: string, config: Partial<PanicConfig> = {}, failures = 0) {
  const leads = { onUnlock: vi.fn(), onPanic: vi.fn() };
  const drawn = await renderScreen(async () => {
    if (pin) await setPIN(pin);
    await updatePanicConfig(config);
    await saveAttemptsState({ count: failures, lockedUntilMs: null, sinceOpened: failures });
    return <LockScreen {...leads} />;
  });
  if (pin) await screen.findByText("Enter your PIN");
  return { ...leads, ...drawn };
}

test("wrong PINs are counted and then make wait, also somebody who comes back", async () => {
  const { rerender, onUnlock } = await open(PIN);
  // Five tries make the limit: the first four leave 4, 3, 2 and 1, the fifth starts a wait. The
  // space after "attempt" sets the singular apart from the plural.
  for (const left of [/4 attempts/, /3 attempts/, /2 attempts/, /1 attempt /, /again in 0:/]) {
    await type("111111");
    await screen.findByText(left);
  }
  await type(PIN);
  expect(screen.getByLabelText("0/6")).toBeTruthy(); // nothing can be typed
  // Still 5: what was typed during the wait was neither checked nor counted.
  expect((await loadAttemptsState()).count).toBe(5);
  // The new key mounts a fresh screen, so the wait it shows can't come from the state of the
  // former one.
  rerender(<LockScreen key="again" onUnlock={onUnlock} onPanic={() => {}} />);
  await screen.findByText(/again in 0:/);

  await resetAttempts();
  rerender(<LockScreen key="later" onUnlock={onUnlock} onPanic={() => {}} />);
  await screen.findByText("Enter your PIN");
  await pause(100); // it is still reading how often
  await type(PIN);
  await waitFor(() => expect(onUnlock).toHaveBeenCalledOnce());
});

test("slips that a finger has followed never wipe the phone, but the waits go on growing", async () => {
  setBiometrics({ kind: "fingerprint", outcome: "ok" });
  onTestFinished(() => setBiometrics({ kind: null, outcome: "failed" }));
  const { onUnlock, rerender } = await open(PIN, { autoWipe: true });
  // Six slips, one more than the five in a row that would wipe. Each is followed by a finger,
  // which sets sinceOpened back to 0 but leaves count to grow.
  for (let slip = 1; slip <= 6; slip++) {
    rerender(<LockScreen key={slip} onUnlock={onUnlock} onPanic={() => {}} />);
    await screen.findByText("Enter your PIN");
    await type("111111");
    // With the wipe on, the number left comes from sinceOpened: 5 − 1 = 4 each time, though count
    // goes up. From the fifth slip on, count brings a wait instead.
    await screen.findByText(slip < 5 ? /4 attempts/ : /again in (0:30|1:00)/);
    fireEvent.click(screen.getByRole("button", { name: "Use biometrics" }));
    await waitFor(() => expect(onUnlock).toHaveBeenCalledTimes(slip));
    const state = await loadAttemptsState();
    expect(state).toMatchObject({ count: slip, sinceOpened: 0 });
    // Ends the wait by hand but keeps the count, so that the sixth slip can be typed at once and
    // still counts as the sixth.
    if (slip === 5) await saveAttemptsState({ ...state, lockedUntilMs: null }); // it has passed
  }
  expect(await readWipeMark()).toBeNull();
});

test("a lock that is tried out forgets its slips once another one over it was opened", async () => {
  await open(PIN, { autoWipe: true });
  for (const left of [/4 attempts/, /3 attempts/]) {
    await type("111111");
    await screen.findByText(left);
  }
  // Called directly, as if another lock had been opened, while this screen stays mounted. Its next
  // slip has to start from the stored state: 4 left, where its own count would give 2.
  await noteOpenedByFinger();
  await type("111111");
  await screen.findByText(/4 attempts/);
});

test("slips are forgotten with the right PIN, also when that can't be stored", async () => {
  const { rerender, onUnlock } = await open(PIN, { autoWipe: true }, 4);
  setFault("secureStore.setItem", "fail");
  // Storage refuses the reset, yet the running app has to go by it. Were the four old failures
  // still counted, the next slip would be the fifth and wipe.
  await resetAttempts();
  setFault("secureStore.setItem", null);
  rerender(<LockScreen key="later" onUnlock={onUnlock} onPanic={() => {}} />);
  await screen.findByText("Enter your PIN");
  await type("111111");
  await screen.findByText(/4 attempts/);
});

test("while wrong PINs can wipe the phone, it says after a wait how many are left until then", async () => {
  await open(PIN, { autoWipe: true }, 1);
  // Count and sinceOpened differ on purpose. The next slip makes them 7 and 2: the first gives a
  // wait of minutes, the second leaves 5 − 2 = 3 tries once it is over.
  await saveAttemptsState({ count: 6, lockedUntilMs: null, sinceOpened: 1 });
  await type("111111");
  await screen.findByText(/again in [45]:/);
  // Taken before the spy is set, so that the mock calls the real clock and not itself. It then
  // runs five minutes ahead, which ends the wait.
  const { now } = Date;
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() + 300_000);
  onTestFinished(() => clock.mockRestore());
  await screen.findByText(/3 attempts/, {}, { timeout: 5_000 });
});

test("a right PIN does nothing before wrong ones are forgotten: who ends the app learns nothing", async () => {
  const { onUnlock } = await open(PIN, {}, 2);
  // Each write now takes 400 ms, long enough for an unlock that doesn't wait for it to show.
  setFault("secureStore.setItem", async (work) => {
    await pause(400);
    return work();
  });
  onTestFinished(() => setFault("secureStore.setItem", null));
  // Reads the attempts from within onUnlock itself. Looking only afterwards would let a reset that
  // comes late pass.
  const atUnlock = new Promise((resolve) => {
    onUnlock.mockImplementation(() => resolve(loadAttemptsState()));
  });
  await type(PIN);
  expect(await atUnlock).toMatchObject({ count: 0 });
});

test("a screen reader tells of each wrong PIN, and of a wait once", async () => {
  const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");
  // Shortens each announcement to its first digit, or to "in 0:" for a wait. In "again in 0:30"
  // the words begin left of the digit, so they are the match.
  const told = () => announce.mock.calls.flat().map((text) => /\d|in 0:/.exec(text)?.[0]);
  await open(PIN, {}, 2);
  for (const left of [/2 attempts/, /1 attempt /, /again in 0:/]) {
    await type("111111");
    await screen.findByText(left);
  }
  const before = screen.getByText(/again in 0:/).textContent;
  // Lets the countdown move on at least once; a screen that announced each second would have added
  // to the list by then.
  await waitFor(() => expect(screen.getByText(/again in 0:/).textContent).not.toBe(before));
  expect(told()).toEqual(["2", "1", "in 0:"]);
});

test("a clock that is set back during a wait makes it no longer", async () => {
  await open(PIN, {}, 4);
  await type("111111");
  await screen.findByText(/again in 0:/);
  const { now } = Date;
  // One hour back. A wait reckoned from a fixed end would now show more than an hour and no longer
  // match "0:".
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() - 3_600_000);
  const before = screen.getByText(/again in 0:/).textContent;
  // Checks two things: the text still begins with "0:", and it goes on counting down under the
  // changed clock.
  await waitFor(() => expect(screen.getByText(/again in 0:/).textContent).not.toBe(before));
  clock.mockRestore();
});

test("wrong PINs that couldn't be read at first aren't forgotten", async () => {
  const { rerender } = await open(PIN, {}, 2);
  // Storage can't be read only while the new screen mounts. The slip after that has to find the
  // two stored ones: 5 − 3 leaves 2, where a start from zero would leave 4.
  setFault("secureStore.getItem", "fail");
  rerender(<LockScreen key="again" onUnlock={() => {}} onPanic={() => {}} />);
  await screen.findByText("Enter your PIN");
  setFault("secureStore.getItem", null);
  await type("111111");
  await screen.findByText(/2 attempts/);
});

test("while nothing can be stored, each try takes as long as a wait", async () => {
  const { onUnlock } = await open(PIN);
  setFault("secureStore.setItem", "fail");
  onTestFinished(() => setFault("secureStore.setItem", null));
  // Even the right PIN is held back, since a try that can't be noted has to cost time in another
  // way.
  await type(PIN);
  await screen.findByText(/checked in 0:(30|2\d)/);
  expect(onUnlock).not.toHaveBeenCalled();
});

test("four digits that don't count can be tried once", async () => {
  // The decoy's PIN has four digits like the real one, but its length isn't stored.
  const pinHash = await hashPinWithSalt("9999", DURESS_PIN_SALT);
  const { rerender, onUnlock } = await open("1234", { pinHash, duressPin: true });
  // Without the stored length the screen can't tell whether four digits are a whole PIN or the
  // beginning of a longer one.
  await ss.delete("orvel.pin.len.v1"); // as an early version left it
  const comeBack = async (key: string) => {
    rerender(<LockScreen key={key} onUnlock={onUnlock} onPanic={() => {}} />);
    await screen.findByText("Enter your PIN");
  };
  await comeBack("first");
  await type("1111");
  // "1111" isn't counted as a failure, but that the one free try is used up has to be stored
  // before the screen is mounted anew.
  await pause(100); // it is noted
  await comeBack("second");
  await type("1234");
  // Completes "123456", a wrong PIN of six. That 4 are left shows it as the first one counted, so
  // "1111" wasn't.
  await type("56"); // that counts
  await screen.findByText(/4 attempts/);
  await pause(500); // an unlocking would show by now
  expect(onUnlock).not.toHaveBeenCalled();
  // The counted failure has given the four digits another try, and now the right ones open.
  await type("1234");
  await waitFor(() => expect(onUnlock).toHaveBeenCalledOnce());
});

test("when the last wrong PIN tells of the wipe, nobody can prevent it any more", async () => {
  await open(PIN, { autoWipe: true }, 4);
  // Slow writes widen the gap between deciding on the wipe and noting it, in which the app could
  // be ended.
  setFault("secureStore.setItem", async (work) => {
    await pause(200);
    return work();
  });
  onTestFinished(() => setFault("secureStore.setItem", null));
  setFault("files.writeBytes", "fail");
  onTestFinished(() => setFault("files.writeBytes", null));
  await type("111111");
  // Looks every 5 ms, so that the mark is read right after the text appears. It has to be there
  // already, although writing files fails.
  await screen.findByText("Wiping all data...", {}, { interval: 5 });
  expect(await readWipeMark()).not.toBeNull();
  await waitFor(() => expect(useIdentity.getState().identity).toBeNull());
});

test("the decoy's PIN opens the decoy, and the user's the way back", async () => {
  const pinHash = await hashPinWithSalt("654321", DURESS_PIN_SALT);
  const { onUnlock } = await open(PIN, { pinHash, pinLength: 6, duressPin: true });
  await type("654321");
  await waitFor(() => expect(onUnlock).toHaveBeenCalledOnce());
  expect(usePreferences.getState().duressActive).toBe(true);
  // onUnlock is a mock, so the screen stays after the decoy has opened and can take the other PIN.
  await type(PIN);
  await waitFor(() => expect(onUnlock).toHaveBeenCalledTimes(2));
  expect(usePreferences.getState().duressActive).toBe(false);
});

test("a finger opens what was opened last, also after a restart", async () => {
  setBiometrics({ kind: "fingerprint", outcome: "ok" });
  onTestFinished(() => setBiometrics({ kind: null, outcome: "failed" }));
  const { onUnlock } = await open(PIN);
  const press = async () => fireEvent.click(await screen.findByText("Use biometrics"));
  // Leaves only the note of what was opened last, without showing the decoy; the finger has to
  // bring duressActive back from it.
  await noteDecoyOpened(); // before the app was ended
  await press();
  await waitFor(() => expect(onUnlock).toHaveBeenCalledOnce());
  expect(usePreferences.getState().duressActive).toBe(true);
  await showReal();
  fireEvent.click(await screen.findByRole("button", { name: "Use biometrics" }));
  await waitFor(() => expect(onUnlock).toHaveBeenCalledTimes(2));
  expect(usePreferences.getState().duressActive).toBe(false);
});

test("three taps on the mark erase everything, if that was chosen", async () => {
  const { onPanic } = await open(PIN, { gesture: "tap" });
  await pause(100); // the settings are being read
  const mark = screen.getByTestId("lock-mark");
  fireEvent.click(mark);
  fireEvent.click(mark);
  // Two taps must do nothing, and the third acts at once, without a question.
  expect(onPanic).not.toHaveBeenCalled();
  fireEvent.click(mark);
  expect(onPanic).toHaveBeenCalledOnce();
});

test("slow taps are no three quick ones, also when the clock is set back between them", async () => {
  const { onPanic } = await open(PIN, { gesture: "tap" });
  await pause(100); // the settings are being read
  // Each tap comes 1e9 ms before the last by the mocked clock. A check that only asks for a gap
  // below some limit would take these negative gaps for quick taps.
  for (const tappedAt of [3e9, 2e9, 1e9]) {
    const clock = vi.spyOn(Date, "now").mockReturnValue(tappedAt);
    fireEvent.click(screen.getByTestId("lock-mark"));
    clock.mockRestore();
  }
  expect(onPanic).not.toHaveBeenCalled();
});

/** Of a finger on the mark, so far from where it came down. */
function touchMark(event: "touchstart" | "touchmove" | "touchend", distance = 0): void {
  const target = screen.getByTestId("lock-mark");
  const touch = new Touch({ identifier: 1, target, clientX: 200 + distance, clientY: 100 });
  // As in a browser, a finger that has left is missing from touches and only listed in
  // changedTouches.
  const touches = event === "touchend" ? [] : [touch];
  const options = { touches, changedTouches: [touch], bubbles: true, cancelable: true };
  act(() => void target.dispatchEvent(new TouchEvent(event, options)));
}

test("a finger that stays on the mark, and moves a little, erases everything, if that was chosen", async () => {
  const { onPanic } = await open(PIN, { gesture: "hold" });
  await pause(100); // the settings are being read
  touchMark("touchstart");
  // Distances count from where the finger came down, not from the last move. Three pauses make
  // about 1.8 s, too short for a hold, so nothing may have happened yet.
  for (const distance of [6, 14, 8]) {
    await pause(600);
    touchMark("touchmove", distance);
  }
  expect(onPanic).not.toHaveBeenCalled();
  await waitFor(() => expect(onPanic).toHaveBeenCalledOnce());
  touchMark("touchend");
});

test("a finger that has gone while the phone stood still hasn't held the mark", async () => {
  const { onPanic } = await open(PIN, { gesture: "hold" });
  await pause(100); // the settings are being read
  touchMark("touchstart");
  const end = Date.now() + 3_200;
  // Blocks the thread on purpose: timers of the hold fall due meanwhile but can't run, and neither
  // can the end of the touch be handled.
  while (Date.now() < end);
  await pause(10); // what was due comes before the finger's end
  touchMark("touchend");
  await pause(600);
  expect(onPanic).not.toHaveBeenCalled();
});

test("a phone that goes on being shaken asks once", async () => {
  const { onPanic } = await open(PIN, { gesture: "shake" });
  await pause(100); // the settings are being read
  // Two shakes 1.1 s apart, the second while the question of the first is open. After one Cancel
  // no other question may be left.
  for (const waitMs of [1_100, 0]) {
    const accelerationIncludingGravity = { x: 40, y: 0, z: 0 };
    window.dispatchEvent(new DeviceMotionEvent("devicemotion", { accelerationIncludingGravity }));
    await pause(waitMs);
  }
  fireEvent.click(await screen.findByRole("button", { name: "Cancel" }));
  await pause(400); // it fades out
  expect(screen.queryByText("Wipe everything?")).toBeNull();
  expect(onPanic).not.toHaveBeenCalled();
});

test("without a PIN a finger is asked for at once", async () => {
  setBiometrics({ kind: "fingerprint", outcome: "ok" });
  const { onUnlock } = await open();
  // Nothing is clicked: with no PIN stored, the screen starts in its biometric mode by itself.
  await screen.findByText("Unlocked ✓");
  await waitFor(() => expect(onUnlock).toHaveBeenCalledOnce());
});

test("on a small phone, between its bars, no key is out of sight", async () => {
  await page.viewport(360, 568);
  await open(PIN);
  for (const name of ["1", "0", "Delete"]) {
    // The key's whole box has to lie within the 568 points of height, without scrolling.
    const { top, bottom } = screen.getByRole("button", { name }).getBoundingClientRect();
    expect(top).toBeGreaterThan(0);
    expect(bottom).toBeLessThan(568);
  }
});
