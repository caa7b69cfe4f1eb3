import { fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { setFault } from "@/platform/faults";
import { useIdentity } from "@/store/identity";
import { judgePin } from "@/store/lock/judgePin";
import { showDecoy, showReal } from "@/store/lock/modeSwitch";
import { makePanicLink, updatePanicConfig } from "@/store/lock/panicConfig";
import { DURESS_PIN_SALT, hashPinWithSalt, setPIN } from "@/store/lock/pin";
import { usePreferences } from "@/store/preferences";
import { pause } from "@/utils/pause";
import { renderScreen } from "../../../test/renderScreen";
import { RecoveryPhrase } from "../settings/backup/RecoveryPhrase";
import { LockConfigScreen } from "./LockConfigScreen";
import { PanicScreen } from "./PanicScreen";

afterEach(() => setFault("secureStore.setItem", null));

const nothing = () => {};
const leads = { onBack: nothing, onLockTest: nothing, onLockSettings: nothing };
const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));
const flip = async (name: string) => fireEvent.click(await screen.findByRole("switch", { name }));
const isOn = (name: string) => screen.getByRole("switch", { name }).ariaChecked;

const confirmWith = async (pin: string) => {
  fireEvent.change(await screen.findByLabelText("Enter your app PIN to continue."), {
    target: { value: pin },
  });
  await pause(100); // what was typed is taken over
  await press("Confirm");
};

test.each([
  ["Change PIN", () => <LockConfigScreen {...leads} />, "Enter a 6-digit PIN"],
  ["Delete PIN", () => <LockConfigScreen {...leads} />, /the PIN deleted/],
  ["REVEAL", () => <RecoveryPhrase />, /^(\w+ ){31}\w+$/],
])("whoever holds the open phone needs the PIN for “%s”", async (name, Screen, next) => {
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true);
    return <Screen />;
  });
  await press(name);
  await confirmWith("111111");
  await screen.findByText("Wrong PIN.");
  expect(screen.queryByText(next)).toBeNull();
  await confirmWith("123456");
  await screen.findByText(next);
  for (const cancel of screen.queryAllByRole("button", { name: "Cancel" })) fireEvent.click(cancel);
});

test("a lock that the next start wouldn't know isn't shown as on", async () => {
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true); // so that the PIN is known at once
    return <LockConfigScreen {...leads} />;
  });
  await flip("App lock");
  await confirmWith("123456");
  await waitFor(() => expect(isOn("App lock")).toBe("false"));
  setFault("secureStore.setItem", "fail");
  await flip("App lock");
  await screen.findByText("Something went wrong. Please try again.");
  expect(isOn("App lock")).toBe("false");
  await press("OK");
  setFault("secureStore.setItem", null);
  await flip("App lock");
  await waitFor(() => expect(isOn("App lock")).toBe("true"));
});

test.each([
  ["switched off", () => flip("App lock"), async () => {}],
  [
    "without a PIN",
    () => press("Delete PIN"),
    async () => {
      await screen.findByText(/the PIN deleted/);
      await pause(1_000);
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
  await confirmWith("654321");
  await goOn();
  await screen.findByText("Something went wrong. Please try again.");
  await pause(1_000); // a double tap confirms nothing
  await press("OK");
  expect(isOn("App lock")).toBe("true");
  await showReal();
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
  await press("Cancel");
  expect(isOn(name)).toBe("false");
  await flip(name);
  fireEvent.change(await screen.findByLabelText("Duress Coercion PIN"), {
    target: { value: "654321" },
  });
  await press("Save PIN");
  await waitFor(() => expect(isOn(name)).toBe("true"));
  expect(await judgePin("654321")).toBe("decoy");
});

test("the wipe link of another profile can't be copied, and the page says why", async () => {
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true);
    await makePanicLink();
    const { createSlot, switchSlot } = useIdentity.getState();
    await switchSlot(await createSlot());
    return <PanicScreen onBack={nothing} onConfigureLock={nothing} />;
  });
  const isGrey = () => screen.getByRole("button", { name: "Copy Link" }).ariaDisabled === "true";
  await screen.findByText(/^This link was made in another profile/);
  expect(isGrey()).toBe(true);
  await press("Regenerate");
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
  await page.getByRole("button", { name: "Wipe everything", exact: true }).dblClick();
  await screen.findByRole("button", { name: "WIPE EVERYTHING" });
  await pause(500); // by now a wipe would have begun
  expect(useIdentity.getState().identity).not.toBeNull();
  await page.getByRole("button", { name: "WIPE EVERYTHING", exact: true }).click();
  await waitFor(() => expect(useIdentity.getState().identity).toBeNull());
});
