/*
 * Shares a location from the rendered screen and reads the message that ends up in the store.
 * Faults take the place of the phone's answers about access and position, and have to be set
 * before `open`, since the screen asks as soon as it is there. `open` returns `share`, which goes
 * through the whole sending, closes the alert and hands back the newest message of the chat.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { type Detour, setFault } from "@/platform/faults";
import { location } from "@/platform/location";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { LocationScreen } from "./LocationScreen";

const OPERATIONS = ["requestAccess", "current"] as const;
/**
 * The function given to `setFault` takes the place of the real operation, and resolves with
 * `value` whatever it is called with.
 */
const answerWith = (operation: (typeof OPERATIONS)[number], value: unknown) =>
  setFault(`location.${operation}`, (async () => value) as Detour);

afterEach(() => {
  for (const operation of OPERATIONS) setFault(`location.${operation}`, null);
});

async function open() {
  // Filled in while the screen is being rendered, and read again when `share` looks up the chat.
  let ben: Contact | undefined;
  const onShare = vi.fn();
  await renderScreen(async () => {
    ben = await addPerson("Ben");
    return <LocationScreen contact={ben} onBack={() => {}} onShare={onShare} />;
  });
  const share = async () => {
    // As by hand: a button that has just been enabled hears nothing in the same moment.
    await userEvent.click(screen.getByRole("button", { name: "Share location" }));
    await waitFor(() => expect(onShare).toHaveBeenCalledOnce());
    fireEvent.click(await screen.findByRole("button", { name: "OK" }));
    await waitFor(() => expect(screen.queryByText("Location shared!")).toBeNull());
    return useMessages.getState().byChat[ben?.orvelId ?? ""]?.at(-1);
  };
  return share;
}

test.each([true, false])(
  "only a place that is shared exactly is named exactly: %s",
  async (isExact) => {
    // The two latitudes differ within the four decimals that a message prints, 45.4642 against
    // 45.4650, so its text shows which one was sent.
    const here = { latitude: 45.46421, longitude: 9.18998 };
    const rounded = { latitude: 45.465, longitude: 9.19 };
    answerWith("requestAccess", true);
    answerWith("current", here);
    // The street depends on the latitude asked about, so a name in the message gives away whether
    // the exact or the rounded place was looked up.
    const asked = vi.spyOn(location, "nameOf").mockImplementation(async ({ latitude }) => ({
      street: latitude === here.latitude ? "Via Dante" : "Via Broletto",
      city: "Milano",
    }));
    const share = await open();
    await screen.findByText("APPROXIMATE AREA, MILANO");
    // From here a new reading would not arrive, so sharing has to make do with the position that
    // the screen already holds.
    setFault("location.current", "hang");
    if (!isExact) fireEvent.click(screen.getByRole("switch"));
    const message = await share();
    // The screen itself looks up the rounded place. The exact one goes to the name service only on
    // sharing, and only if the switch is still on.
    expect(asked.mock.calls).toEqual([[rounded], ...(isExact ? [[here]] : [])]);
    asked.mockRestore();
    expect(message?.body).toMatch(
      isExact ? /Via Dante, Milano \(Lat: 45\.4642/ : /Milano \(Lat: 45\.4650, Lon: 9\.1900\)$/,
    );
    expect(message?.body).not.toContain(isExact ? "Broletto" : "Via");
    // The default duration is an hour, 3,600,000 ms. The lower limit leaves 100 seconds for the
    // steps between sending and this check.
    const leftMs = (message?.expiresAt ?? 0) - Date.now();
    expect(leftMs).toBeGreaterThan(3_500_000);
    expect(leftMs).toBeLessThanOrEqual(3_600_000);
  },
);

test("a place that the phone knows only roughly isn't shared as an exact one, until it knows more", async () => {
  const here = { latitude: 45.46421, longitude: 9.18998 };
  answerWith("requestAccess", true);
  answerWith("current", { ...here, accuracyM: 2_000 }); // as where the user allows no more
  const share = await open();
  await screen.findByText("The phone knows only roughly where you are.");
  // The switch starts out on, so it is the rough reading that turns it off.
  expect(screen.getByRole("switch").ariaChecked).toBe("false");
  expect((await share())?.body).toMatch(/\(approximate.*Lat: 45\.4650, Lon: 9\.1900\)$/);

  // Pressing the switch has to lead to a new reading; with the old one, 2,000 m wide, it would
  // stay off.
  answerWith("current", { ...here, accuracyM: 20 });
  fireEvent.click(screen.getByRole("switch"));
  await waitFor(() => expect(screen.getByRole("switch").ariaChecked).toBe("true"));
});

test.each([
  ["refused", () => answerWith("requestAccess", false)],
  ["not found", () => setFault("location.current", "fail")],
])("a position that is %s is replaced by a simulated one, with a warning", async (_, spoil) => {
  // Set before `spoil`, which may replace it. In the "refused" case access is then denied; in the
  // other it stays granted and the reading itself fails.
  answerWith("requestAccess", true);
  spoil();
  const share = await open();
  await screen.findByText(/Sharing simulated location/);
  expect((await share())?.body).toContain("(SIMULATED) (Lat: 47.3769, Lon: 8.5417)");
});
