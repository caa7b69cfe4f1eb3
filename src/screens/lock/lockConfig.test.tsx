/*
 * Drives the lock, panic, backup and export screens in a browser through their visible controls,
 * then checks the preferences, the stored PINs or the page. The state a test starts from is mostly
 * written in the callback given to renderScreen, which returns the element to draw, so that the
 * screen finds it when it first reads. From there the helpers below press, type and confirm, and
 * the outcome is waited for because the stores answer asynchronously. Faults and the biometric
 * answer are shared by the whole module and put back after each test.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import type { ReactElement } from "react";
import { Dimensions } from "react-native";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { isDecoyLast, noteDecoyOpened, resetDecoyCache } from "@/db/decoyData";
import { biometrics, setBiometrics } from "@/platform/biometrics/index.web";
import type { BiometricOutcome } from "@/platform/biometrics/types";
import { setFault } from "@/platform/faults";
import { secureStore } from "@/platform/secureStore";
import { pause } from "@/platform/time/pause";
import { useIdentity } from "@/store/identity";
import { judgePin } from "@/store/lock/judgePin";
import { showDecoy, showReal } from "@/store/lock/modeSwitch";
import { makePanicLink, updatePanicConfig } from "@/store/lock/panicConfig";
import { DURESS_PIN_SALT, hashPinWithSalt, setPIN } from "@/store/lock/pin";
import { type Preferences, usePreferences } from "@/store/preferences";
import { ss } from "@/utils/secureStore";
import { renderScreen } from "../../../test/renderScreen";
import { BackupScreen } from "../settings/BackupScreen";
import { RecoveryPhrase } from "../settings/backup/RecoveryPhrase";
import { DataExportScreen } from "../settings/DataExportScreen";
import { LockConfigScreen } from "./LockConfigScreen";
import { LockSettingsScreen } from "./LockSettingsScreen";
import { PanicScreen } from "./PanicScreen";

// A test that fails halfway would otherwise leave its broken store or its willing finger to the
// next one.
afterEach(() => {
  setFault("secureStore.getItem", null);
  setFault("secureStore.setItem", null);
  setBiometrics({ kind: null, outcome: "failed" });
});

const nothing = () => {};
const leads = { onBack: nothing, onLockTest: nothing, onLockSettings: nothing };
/**
 * The search waits for the button and throws if several match. Where a dialog repeats the name of
 * the button that opened it, the tests therefore take the last match themselves.
 */
const press = async (name: string | RegExp) =>
  fireEvent.click(await screen.findByRole("button", { name }));
const choose = async (name: string) => fireEvent.click(await screen.findByRole("radio", { name }));
const flip = async (name: string) => fireEvent.click(await screen.findByRole("switch", { name }));
/**
 * Gives the string "true" or "false", not a boolean, and reads at once without waiting. A switch
 * that changes later has to be read inside waitFor.
 */
const isOn = (name: string) => screen.getByRole("switch", { name }).ariaChecked;

/**
 * Serves for wrong and right PINs alike: a refused PIN leaves the field open, and the next call
 * overwrites what is in it.
 */
const confirmWith = async (pin: string) => {
  fireEvent.change(await screen.findByLabelText("Enter your app PIN to continue."), {
    target: { value: pin },
  });
  await pause(100); // what was typed is taken over
  await press("Confirm");
};

const config = () => <LockConfigScreen {...leads} />;
const settings = () => <LockSettingsScreen onBack={nothing} />;
const panic = () => <PanicScreen onBack={nothing} onConfigureLock={nothing} />;
const backup = () => <BackupScreen onBack={nothing} />;
const dataExport = () => <DataExportScreen onBack={nothing} onBackup={nothing} />;

/**
 * Returns a check instead of running it. getByText throws while the text is absent, so the same
 * check works in waitFor and in toThrow.
 */
const says = (text: string | RegExp) => () => void screen.getByText(text);
/**
 * Compares just the named preferences; the others may have any value.
 */
const sets = (wanted: Partial<Preferences>) => () =>
  expect(usePreferences.getState()).toMatchObject(wanted);

/** The phone knows a finger, but it opens nothing yet, and the app locks after five minutes. */
async function lockPhone(): Promise<void> {
  await setPIN("123456");
  const { set } = usePreferences.getState();
  await set("appLockEnabled", true);
  await set("biometricsEnabled", false);
  // Five minutes leaves room on both sides: 15 and 30 are later and need the owner, 1 is sooner
  // and doesn't.
  await set("lockTimeoutMin", 5);
  // The finger would be accepted if it were asked for. As biometrics are switched off, the PIN
  // field has to appear nonetheless.
  setBiometrics({ kind: "fingerprint", outcome: "ok" });
}

async function panicWithDecoy() {
  // Stores the decoy directly, without its dialog, so that the switch starts as on and a flip
  // means switching it off.
  const pinHash = await hashPinWithSalt("654321", DURESS_PIN_SALT);
  await updatePanicConfig({ duressPin: true, pinHash });
  return panic();
}

/**
 * The row is found by how its name begins, since the name doesn't end there; the times are then
 * buttons of their own.
 */
const chooseTimeout = async (name: string) => {
  await press(/^Inactivity timeout/);
  await press(name);
};

/**
 * May be a promise, because panicWithDecoy has to store its decoy before the screen is drawn.
 */
type Draw = () => ReactElement | Promise<ReactElement>;

// Each row holds a name, the screen, the step that asks for the PIN, and a check that throws until
// the step has gone through. The check must not hold beforehand: the timeout starts at 5 and is
// expected at 15 or 30. The phrase pattern wants 31 words with a space after each and one more,
// which makes 32.
test.each<[string, Draw, () => Promise<unknown>, () => void]>([
  ["another PIN", config, () => press("Change PIN"), says("Enter a 6-digit PIN")],
  ["no PIN", config, () => press("Delete PIN"), says(/the PIN deleted/)],
  ["fingers", config, () => flip("Biometrics"), sets({ biometricsEnabled: true })],
  [
    "fingers, one page further",
    settings,
    () => flip("Require biometrics"),
    () => {
      // Here the row's function is itself the check, so both inner checks are called at once.
      says(/^Your face or fingerprint/)();
      sets({ biometricsEnabled: true })();
    },
  ],
  ["a later lock", config, () => chooseTimeout("15 minutes"), sets({ lockTimeoutMin: 15 })],
  [
    "a later lock, one page further",
    settings,
    () => choose("After 30 min"),
    sets({ lockTimeoutMin: 30 }),
  ],
  ["a decoy", panic, () => flip("Activate decoy PIN"), says("Duress Coercion PIN")],
  ["another decoy PIN", panic, () => press("Change decoy PIN"), says("Duress Coercion PIN")],
  [
    "no decoy",
    panicWithDecoy,
    () => flip("Activate decoy PIN"),
    () => expect(isOn("Activate decoy PIN")).toBe("false"),
  ],
  ["the 32 words", () => <RecoveryPhrase />, () => press("REVEAL"), says(/^(\w+ ){31}\w+$/)],
  ["a backup", backup, () => press("Create encrypted backup"), says("Set backup passphrase")],
  [
    "a file with all texts",
    dataExport,
    () => press("Generate file"),
    () => expect(HTMLAnchorElement.prototype.click).toHaveBeenCalled(),
  ],
])("whoever holds the open phone needs the PIN for %s", async (_, draw, begin, isDone) => {
  // The spy sits on the prototype that all rows share. Without the reset, clicks counted in an
  // earlier row could satisfy the export check.
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockReset().mockReturnValue(); // downloads a file
  await renderScreen(async () => {
    await lockPhone();
    return draw();
  });
  await begin();
  // The wrong PIN comes first, to show that it is refused and that the dialog can still be used
  // afterwards.
  await confirmWith("111111");
  await screen.findByText("Wrong PIN.");
  // Handed over uncalled, so that toThrow can catch the error: the step must not have happened
  // behind the message.
  expect(isDone).toThrow();
  await confirmWith("123456");
  await waitFor(isDone);
  // Some rows end with a dialog open and others don't, so no match is fine here too.
  for (const end of screen.queryAllByRole("button", { name: /^(Cancel|OK)$/ }))
    fireEvent.click(end);
});

test.each([
  [config, () => flip("Biometrics"), () => chooseTimeout("1 minute")],
  [settings, () => flip("Require biometrics"), () => choose("After 1 min")],
])("nobody is asked for a stricter lock", async (draw, forgetFingers, lockSooner) => {
  await renderScreen(async () => {
    await lockPhone();
    // lockPhone leaves biometrics off; they must be on for the flip to make the lock stricter.
    await usePreferences.getState().set("biometricsEnabled", true);
    // If the screen did ask for a finger, it would be refused. The preferences can thus change
    // only when no confirmation stands in between, as for 1 minute in setLockTimeout, where 1 > 5
    // is false.
    setBiometrics({ kind: "fingerprint", outcome: "failed" });
    return draw();
  });
  await forgetFingers();
  await lockSooner();
  await waitFor(sets({ biometricsEnabled: false, lockTimeoutMin: 1 }));
});

test("the chosen time is named to screen readers", async () => {
  await renderScreen(async () => {
    await lockPhone();
    return settings();
  });
  // The query is the assertion: it throws unless a radio of this name is checked.
  screen.getByRole("radio", { name: "After 5 min", checked: true });
  await choose("Immediately");
  await screen.findByRole("radio", { name: "Immediately", checked: true });
  // The earlier choice has to be given up as well, or two times would be read out as chosen.
  screen.getByRole("radio", { name: "After 5 min", checked: false });
});

test("a finger does nothing once its screen has gone: the decoy may be shown", async () => {
  const download = vi.spyOn(HTMLAnchorElement.prototype, "click").mockReset().mockReturnValue();
  // Stands in until the prompt is asked for. From then on it settles the pending promise, so that
  // the test decides when the finger is recognised.
  let answer = (_: BiometricOutcome) => {};
  const prompt = vi.spyOn(biometrics, "ask").mockImplementation(
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  onTestFinished(() => prompt.mockRestore());
  const { unmount } = await renderScreen(async () => {
    await lockPhone();
    await usePreferences.getState().set("biometricsEnabled", true);
    return dataExport();
  });
  await press("Generate file");
  // Unmounting before the prompt is open would prove nothing: answer would still be the empty
  // function.
  await waitFor(() => expect(prompt).toHaveBeenCalled());
  // The order matters: the screen goes first, and the finger is accepted only after that.
  unmount();
  answer("ok");
  await pause(500); // a file would be there by now
  expect(download).not.toHaveBeenCalled();
});

test("a finger is enough after a double tap, of which the phone refuses the second", async () => {
  let answer = (_: BiometricOutcome) => {};
  // The answer to every prompt but the first, which is overridden below.
  const prompt = vi.spyOn(biometrics, "ask").mockResolvedValue("fallback");
  onTestFinished(() => prompt.mockRestore());
  // The first prompt stays open until answer is called, as on a phone that waits for the finger.
  prompt.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  await renderScreen(async () => {
    await lockPhone();
    await usePreferences.getState().set("biometricsEnabled", true);
    return backup();
  });
  await press("Create encrypted backup");
  // The second tap gets "fallback" at once, which brings up the PIN dialog while the first prompt
  // is still waiting.
  await press("Create encrypted backup");
  await screen.findByText("Confirm it's you");
  // The finger now answers the first prompt. That must lead on to the passphrase and also take
  // away the PIN dialog.
  answer("ok");
  await screen.findByText("Set backup passphrase");
  await waitFor(() => expect(screen.queryByText("Confirm it's you")).toBeNull());
  await press("Cancel");
});

test("while the PIN can't be read, a step that needs it says so", async () => {
  await renderScreen(async () => {
    await lockPhone();
    return config();
  });
  // Set only now, since the PIN and the preferences had to be stored and the screen drawn with a
  // working store.
  setFault("secureStore.getItem", "fail");
  await press("Change PIN");
  await confirmWith("123456");
  await screen.findByText("Something went wrong. Please try again.");
  setFault("secureStore.getItem", null);
  // Nothing is typed again: the PIN entered before the failure is still in the field.
  await press("Confirm");
  await screen.findByText("Enter a 6-digit PIN");
});

/**
 * Types the same PIN for both prompts. Waiting for each prompt keeps the second round of digits
 * from running into the first.
 */
const chooseNewPin = async (pin: string) => {
  for (const prompt of ["Enter a 6-digit PIN", "Confirm your PIN"]) {
    await screen.findByText(prompt);
    for (const digit of pin) await press(digit);
  }
};

test("whoever switches the lock on again chooses a new PIN: the last one may be of long ago", async () => {
  await renderScreen(async () => {
    await setPIN("123456");
    return config();
  });
  await pause(100); // by now it knows of the PIN
  await flip("App lock");
  await chooseNewPin("222222");
  await waitFor(() => expect(isOn("App lock")).toBe("true"));
  // The new PIN replaces the old one, which no longer opens anything although it was never deleted
  // by hand.
  expect([await judgePin("123456"), await judgePin("222222")]).toEqual(["wrong", "real"]);
});

test("a lock that the next start wouldn't know isn't shown as on", async () => {
  await renderScreen(config());
  // Taken before the spy replaces it, so that all other entries are still written.
  const { setItem } = secureStore;
  const spy = vi.spyOn(secureStore, "setItem").mockImplementation(async (name, value) => {
    // Only the preferences fail to be stored; the PIN itself is saved. setLockForGood then finds
    // appLockEnabled not stored, sets it back to false and returns false, which leads to the
    // message.
    if (name === "orvel.preferences.v1") throw new Error("full");
    await setItem(name, value);
  });
  onTestFinished(() => spy.mockRestore());
  await flip("App lock");
  await chooseNewPin("123456");
  await screen.findByText("Something went wrong. Please try again.");
  expect(isOn("App lock")).toBe("false");
  await press("OK");
  // Restored early for the second attempt. The call in onTestFinished covers a test that stops
  // before this line.
  spy.mockRestore();
  await flip("App lock");
  await chooseNewPin("123456");
  await waitFor(() => expect(isOn("App lock")).toBe("true"));
});

test("with the lock off, it no longer counts that the decoy was last: no PIN could end that", async () => {
  await renderScreen(async () => {
    await lockPhone();
    await noteDecoyOpened(); // as where the store couldn't take that it was left
    return config();
  });
  // Outside the decoy, setLock(false) awaits noteReal before it changes the preference, and that
  // is what ends the note made above.
  await flip("App lock");
  await confirmWith("123456");
  await waitFor(() => expect(isOn("App lock")).toBe("false"));
  // Without this the answer could come from memory, while the next start has just the stored note
  // to go by.
  resetDecoyCache();
  expect(await isDecoyLast()).toBe(false);
});

// The third entry is what remains to be done after the PIN: nothing for the switch, a further
// question for deleting.
test.each([
  ["switched off", () => flip("App lock"), async () => {}],
  [
    "without a PIN",
    () => press("Delete PIN"),
    async () => {
      await screen.findByText(/the PIN deleted/);
      // A dialog that has just opened doesn't take a tap that follows too soon.
      await pause(1_000);
      // The screen's own button has the same name; the dialog's comes last in the document.
      fireEvent.click(screen.getAllByRole("button", { name: "Delete PIN" }).at(-1) as Element);
    },
  ],
])("in the decoy the lock can't be %s: it is the owner's way back", async (_, begin, goOn) => {
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true);
    const pinHash = await hashPinWithSalt("654321", DURESS_PIN_SALT);
    await updatePanicConfig({ duressPin: true, pinHash });
    await showDecoy();
    return <LockConfigScreen {...leads} />;
  });
  await begin();
  // In the decoy it is the decoy's PIN that confirms, not the owner's.
  await confirmWith("654321");
  await goOn();
  // Both ways end in the same message: switchLockOff stops as soon as isDuress holds, and in
  // deletePin setLockForGood(false) returns false, so that it throws before clearPIN.
  await screen.findByText("Something went wrong. Please try again.");
  await pause(1_000); // a double tap confirms nothing
  await press("OK");
  expect(isOn("App lock")).toBe("true");
  await showReal();
  // The owner's PIN has outlived the attempt to delete it.
  expect(await judgePin("123456")).toBe("real");
});

test("the decoy is on only with a PIN that opens it", async () => {
  const name = "Activate decoy PIN";
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true);
    return <PanicScreen onBack={nothing} onConfigureLock={nothing} />;
  });
  await flip(name);
  await confirmWith("123456");
  await screen.findByLabelText("Duress Coercion PIN");
  await press("Cancel");
  // The dialog must be gone before the switch is flipped again.
  await waitFor(() => expect(screen.queryByLabelText("Duress Coercion PIN")).toBeNull());
  expect(isOn(name)).toBe("false");
  await flip(name);
  // An earlier confirmation isn't remembered: the second attempt asks for the PIN anew.
  await confirmWith("123456");
  fireEvent.change(await screen.findByLabelText("Duress Coercion PIN"), {
    target: { value: "654321" },
  });
  await press("Save PIN");
  await waitFor(() => expect(isOn(name)).toBe("true"));
  expect(await judgePin("654321")).toBe("decoy");
});

// A stored decoy is taken up again only if it is as long as the own PIN: 4 beside 6 digits needs a
// new one, 4 beside 4 and 6 beside 6 go on at once.
test.each([
  ["of four digits", "123456", "1234", "asked for anew"],
  ["of four digits", "4321", "1234", "on"],
  ["of six digits", "123456", "654321", "on"],
])("a decoy PIN %s that is switched on again beside %s: %s is %s", async (_, own, decoy, then) => {
  const name = "Activate decoy PIN";
  await renderScreen(async () => {
    await setPIN(own);
    await usePreferences.getState().set("appLockEnabled", true);
    const pinHash = await hashPinWithSalt(decoy, DURESS_PIN_SALT);
    // Switched off, but with its hash kept. The length is stored beside it, as a hash doesn't tell
    // how many digits it was made from.
    await updatePanicConfig({ duressPin: false, pinHash, pinLength: decoy.length });
    return panic();
  });
  await flip(name);
  // These rows end here without confirmWith: a usable decoy comes on without any question.
  if (then === "on") return waitFor(() => expect(isOn(name)).toBe("true"));
  await confirmWith(own);
  await screen.findByLabelText("Duress Coercion PIN");
  expect(isOn(name)).toBe("false");
  expect(await judgePin(decoy)).toBe("wrong");
});

test("beside an own PIN of four digits no decoy PIN is saved, for it would never open", async () => {
  await renderScreen(async () => {
    await setPIN("1234");
    await usePreferences.getState().set("appLockEnabled", true);
    return <PanicScreen onBack={nothing} onConfigureLock={nothing} />;
  });
  await press("Change decoy PIN");
  await confirmWith("1234");
  fireEvent.change(await screen.findByLabelText("Duress Coercion PIN"), {
    target: { value: "654321" },
  });
  await press("Save PIN");
  // In save, "654321" passes the check for six digits, but the stored length of 4 then returns
  // "neverRead" before anything is written.
  await screen.findByText(/^Your own PIN has 4 digits/);
  expect(await judgePin("654321")).toBe("wrong");
});

test("whoever comes back from setting up the lock finds the panic settings", async () => {
  await renderScreen(async () => panic());
  await screen.findByRole("button", { name: "Set up lock" });
  // The screen stays mounted and nothing is pressed: it has to notice the new lock by itself.
  await setPIN("123456");
  await usePreferences.getState().set("appLockEnabled", true);
  await screen.findByRole("button", { name: "Activate panic mode" });
});

test("everything can be wiped also while the panic settings are unreadable", async () => {
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true);
    // A lone brace can't be parsed as JSON, so that reading the settings fails.
    await ss.set("orvel.panic.v1", "{");
    return panic();
  });
  await screen.findByRole("button", { name: "Activate panic mode" });
  expect(isOn("Activate decoy PIN")).toBe("false");
});

test("the wipe link of another profile can't be copied, and the page says why", async () => {
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true);
    // The link is signed by the identity active now. After the switch, usablePanicLink checks it
    // against another public key and returns null.
    await makePanicLink();
    const { createSlot, switchSlot } = useIdentity.getState();
    await switchSlot(await createSlot());
    return <PanicScreen onBack={nothing} onConfigureLock={nothing} />;
  });
  const isGrey = () => screen.getByRole("button", { name: "Copy Link" }).ariaDisabled === "true";
  await screen.findByText(/^This link was made in another profile/);
  expect(isGrey()).toBe(true);
  await press("Regenerate");
  // The first press only opened a question, whose button has the same name and comes last.
  fireEvent.click(screen.getAllByRole("button", { name: "Regenerate" }).at(-1) as Element);
  await waitFor(() => expect(isGrey()).toBe(false));
  expect(screen.queryByText(/^This link was made in another profile/)).toBeNull();
});

test("a double tap is one step towards the wipe, not both", async () => {
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true);
    return <PanicScreen onBack={nothing} onConfigureLock={nothing} />;
  });
  await press("Activate panic mode");
  // Two real clicks in quick succession on one spot, where the next step's button may already be.
  // Without exact the name would ignore case and match both steps.
  await page.getByRole("button", { name: "Wipe everything", exact: true }).dblClick();
  await screen.findByRole("button", { name: "WIPE EVERYTHING" });
  await pause(500); // by now a wipe would have begun
  expect(useIdentity.getState().identity).not.toBeNull();
  await page.getByRole("button", { name: "WIPE EVERYTHING", exact: true }).click();
  await waitFor(() => expect(useIdentity.getState().identity).toBeNull());
});

/** In sight, or where a finger can scroll to. */
function isReachable(element: Element): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  // Entirely in sight, so that no scrolling is needed.
  if (top >= 0 && bottom <= window.innerHeight) return true;
  for (let at = element.parentElement; at; at = at.parentElement) {
    if (!/auto|scroll/.test(getComputedStyle(at).overflowY)) continue;
    // Where the scrolled content begins, in window coordinates. With the box at 100 and 50
    // scrolled away it begins at 50; if the content is 400 high, an element from 380 to 430 is
    // within reach, as 430 - 50 = 380.
    const start = at.getBoundingClientRect().top - at.scrollTop;
    return top >= start && bottom - start <= at.scrollHeight;
  }
  // Out of sight with nothing around it that scrolls.
  return false;
}

test("where little fits on the screen, the way to the lock and all keys for its PIN can be reached", async () => {
  const { innerWidth, innerHeight } = window;
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  await page.viewport(360, 300); // as many lines as large letters leave on a small phone
  const { unmount } = await renderScreen(panic());
  const lead = await screen.findByRole("button", { name: "Set up lock" });
  expect(isReachable(lead)).toBe(true);
  // The first screen has to go, or its buttons could be found along with those of the next.
  unmount();
  await renderScreen(config());
  await flip("App lock");
  for (const name of ["1", "0", "Delete"]) {
    expect(isReachable(await screen.findByRole("button", { name }))).toBe(true);
  }
});

test("in large letters the keys for a new PIN are in sight, and don't move under the finger", async () => {
  const { innerWidth, innerHeight } = window;
  await page.viewport(360, 640);
  // Only the font scale differs; the size stays that of the window.
  const enlarged = { ...Dimensions.get("window"), fontScale: 1.5 };
  const dimensions = vi.spyOn(Dimensions, "get").mockReturnValue(enlarged);
  const letters = document.head.appendChild(document.createElement("style"));
  // Enlarges the drawn text itself. The !important is needed to win over the sizes that the
  // components set.
  letters.textContent = "[dir] { font-size: 24px !important; line-height: 33px !important }";
  onTestFinished(async () => {
    letters.remove();
    dimensions.mockRestore();
    await page.viewport(innerWidth, innerHeight);
  });
  await renderScreen(config());
  await flip("App lock");
  const places: number[] = [];
  const type = async (pin: string, then: string) => {
    for (const digit of pin) await press(digit);
    // Text inside hidden elements doesn't count, only what is really announced.
    await screen.findByText(then, { ignore: "[aria-hidden] *" });
    const [bar, key] = ["Cancel", "0"].map((button) =>
      screen.getByRole("button", { name: button }),
    );
    // The distance between two buttons of the same window stays equal while it slides: 600 - 100
    // and 620 - 120 are both 500.
    places.push(Math.round(bottomOf(key) - bottomOf(bar))); // the window may still slide in
  };
  await type("", "Enter a 6-digit PIN");
  await type("123456", "Confirm your PIN");
  await type("654321", "PINs do not match. Try again.");
  await type("1", "Enter a 6-digit PIN");
  // Four measurements, one distance: neither the changing prompt nor the error message has shifted
  // the keys.
  expect(new Set(places).size).toBe(1);
  const zero = screen.getByRole("button", { name: "0" });
  await waitFor(() => expect(bottomOf(zero)).toBeLessThan(640));
});

/**
 * Declared after its users, which works because the tests run only once the whole module has been
 * evaluated.
 */
const bottomOf = (element?: Element) => element?.getBoundingClientRect().bottom ?? 0;
