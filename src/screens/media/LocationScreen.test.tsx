import { fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { type Detour, setFault } from "@/platform/faults";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { LocationScreen } from "./LocationScreen";

const OPERATIONS = ["requestAccess", "current", "nameOf"] as const;
const answerWith = (operation: (typeof OPERATIONS)[number], value: unknown) =>
  setFault(`location.${operation}`, (async () => value) as Detour);

afterEach(() => {
  for (const operation of OPERATIONS) setFault(`location.${operation}`, null);
});

async function open() {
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

test("what is shared right after the change to approximate names no street", async () => {
  answerWith("requestAccess", true);
  answerWith("current", { latitude: 45.46421, longitude: 9.18998 });
  answerWith("nameOf", { street: "Via Dante", streetNumber: "7", city: "Milano" });
  const share = await open();
  await screen.findByText("VIA DANTE 7, MILANO");
  setFault("location.current", "hang");
  fireEvent.click(screen.getByRole("switch"));
  const message = await share();
  expect(message?.body).toMatch(/\(Lat: 45\.4650, Lon: 9\.1900\)$/);
  expect(message?.body).not.toContain("Dante");
  const leftMs = (message?.expiresAt ?? 0) - Date.now();
  expect(leftMs).toBeGreaterThan(3_500_000);
  expect(leftMs).toBeLessThanOrEqual(3_600_000);
});

test.each([
  ["refused", () => answerWith("requestAccess", false)],
  ["not found", () => setFault("location.current", "fail")],
])("a position that is %s is replaced by a simulated one, with a warning", async (_, spoil) => {
  answerWith("requestAccess", true);
  spoil();
  const share = await open();
  await screen.findByText(/Sharing simulated location/);
  expect((await share())?.body).toContain("(SIMULATED) (Lat: 47.3769, Lon: 8.5417)");
});
