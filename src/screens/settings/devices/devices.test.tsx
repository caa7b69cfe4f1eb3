/*
 * Tests the devices and keys screens the way a user meets them, with a fake socket for the relay
 * and a fake camera for the scanner. `answer` connects a socket that replies from a plain object,
 * `holdCode` puts a text before the camera, and `press` taps a button by its name. Socket, login
 * and camera code are shared by the whole module, so they are reset after each test.
 */
import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { clipboard } from "@/platform/clipboard";
import { setLoggedIn, setRelaySocket } from "@/socket/relaySocket";
import { setPIN } from "@/store/lock/pin";
import { usePreferences } from "@/store/preferences";
import { holdCode } from "../../../../test/fakeCamera";
import { FakeSocket } from "../../../../test/fakeSocket";
import { renderScreen } from "../../../../test/renderScreen";
import { DevicesScreen } from "../DevicesScreen";
import { formatFingerprint, KeysScreen } from "../KeysScreen";

const nothing = () => {};
/** Windows take no tap in their first moment. */
const press = (name: string | RegExp) =>
  waitFor(() => userEvent.click(screen.getByRole("button", { name })));

function answer(answers: Record<string, unknown>): void {
  const socket = new FakeSocket("", {});
  // Looked up anew for each event, so a test can change a reply later by changing the object it
  // passed.
  socket.acknowledge = (event) => answers[event];
  setRelaySocket(socket.asSocket());
  // The socket alone isn't enough: the login is a separate mark.
  setLoggedIn(true);
}

afterEach(() => {
  holdCode(null);
  setLoggedIn(false);
  setRelaySocket(null);
});

test("whatever a relay lists can be drawn, and a desktop stays until the relay refuses it", async () => {
  const answers: Record<string, unknown> = {
    "device:list": {
      ok: true,
      devices: [
        { id: "a", name: "Office", linkedAt: "2026-12-01T10:00:00Z" },
        { id: "b", name: { first: "x" }, linkedAt: [] },
        { id: 3, name: "no id" },
        null,
      ],
    },
    "device:revoke": { ok: false, error: "busy" },
  };
  await renderScreen(() => {
    answer(answers);
    return <DevicesScreen onBack={nothing} />;
  });
  await screen.findByText("Office");
  // "a" and "b" remain, the latter although its name and time are unusable. The entry with a
  // number as its id and the null are dropped.
  expect(screen.getAllByRole("button", { name: /^Revoke:/ })).toHaveLength(2);

  // The first press is on the button in the row, the second on the one that confirms it. A name
  // given as a string has to match in full, so "Revoke" doesn't hit the row's button.
  const revoke = async () => {
    await press("Revoke: Office");
    await press("Revoke");
  };
  await revoke();
  await screen.findByText("Something went wrong. Please try again.");
  await press("OK");
  // The relay refused, so the row must still be there.
  screen.getByText("Office");
  answers["device:revoke"] = { ok: true };
  await revoke();
  await expect.poll(() => screen.queryByText("Office")).toBeNull();
});

test("desktops that nobody could ask for show with the connection", async () => {
  await renderScreen(<DevicesScreen onBack={nothing} />);
  await screen.findByText("No linked devices");
  // The screen is already drawn without a connection; the list has to be fetched when one comes,
  // with no action by the user.
  answer({ "device:list": { ok: true, devices: [{ id: "a", name: "Office" }] } });
  await screen.findByText("Office");
});

test("only the code of a desktop is taken, and without a connection nothing is linked", async () => {
  await renderScreen(<DevicesScreen onBack={nothing} />);
  // The code is held up before the scanner opens, so it is read as soon as the camera looks.
  const scan = async (code: unknown) => {
    holdCode(typeof code === "string" ? code : JSON.stringify(code));
    await press("+ Link desktop");
  };
  await scan("https://corvane.example");
  await screen.findByText("Invalid QR — not a JSON.");
  // A version that is the text "1" isn't the number 1, so the format is refused.
  await scan({ v: "1", pubKey: "abc", relay: "here" });
  await screen.findByText("Invalid QR — incorrect format.");
  // The format is right, so the dialog opens; the key is refused only when linking is tried.
  await scan({ v: 1, pubKey: "c2hvcnQ=", relay: "here" });
  await press("Link");
  await screen.findByText("Invalid desktop public key.");
  // 2 + 41 + 1 = 44 characters, the length of 32 bytes in base64. The dialog shows the first 8 and
  // the last 4 of them.
  await scan({ v: 1, pubKey: `CQ${"A".repeat(41)}=`, relay: "here" });
  await screen.findByText("CQAAAAAA…AAA=");
  await press("Link");
  await screen.findByText("No connection. Please try again later.");
});

test("whoever holds the open phone links no desktop without the PIN", async () => {
  await renderScreen(async () => {
    await setPIN("123456");
    await usePreferences.getState().set("appLockEnabled", true);
    return <DevicesScreen onBack={nothing} />;
  });
  holdCode("https://corvane.example");
  await press("+ Link desktop");
  const field = await screen.findByLabelText("Enter your app PIN to continue.");
  // The scanner must not open before the PIN is entered, even though a code is already held up.
  expect(screen.queryByText("POINT AT DESKTOP QR")).toBeNull();
  await waitFor(() => userEvent.type(field, "123456"));
  await press("Confirm");
  await screen.findByText("Invalid QR — not a JSON.");
});

test("the fingerprint is the key itself, in letters and digits", async () => {
  // The signs "+", "/" and "=" are left out, which leaves 24 letters and digits. The first 20 of
  // them are shown as capitals in groups of four, so "mnop" is missing.
  expect(formatFingerprint("ab+/cd==EFgh1234ijkl5678mnop")).toBe("ABCD EFGH 1234 IJKL 5678");
  const write = vi.spyOn(clipboard, "write").mockResolvedValue();
  const { identity } = await renderScreen(<KeysScreen onBack={nothing} />);
  screen.getByText(identity.orvelId);
  await press(/^Public Key Fingerprint/);
  await screen.findByText("Value copied to clipboard.");
  expect(write.mock.lastCall?.[0]).toBe(formatFingerprint(identity.publicKeyB64));
});
