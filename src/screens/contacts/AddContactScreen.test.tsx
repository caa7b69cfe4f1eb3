/*
 * Goes through the ways to add a contact as a user would, with a fake camera, a replaced clipboard
 * and typed text, and checks what the callbacks receive and what the database holds afterwards. A
 * scan starts from the menu, with the code already held up before the camera opens. The callback
 * mocks are shared between tests, so counts of calls depend on the reset before each test.
 */
import { configure, fireEvent, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { createIdentity, releaseIdentity } from "@/crypto/identity";
import { getContact } from "@/db/local";
import {
  encodeGroupInviteLinkUniversal,
  encodeIdentityLink,
  encodeIdentityQR,
} from "@/net/inviteLinks";
import { clipboard } from "@/platform/clipboard";
import type { Contact } from "@/types/contact";
import { holdCode, openCameras } from "../../../test/fakeCamera";
import { addPerson, otherKeyOf, renderScreen } from "../../../test/renderScreen";
import { AddContactScreen } from "./AddContactScreen";

configure({ asyncUtilTimeout: 20_000 }); // the reader has to be loaded

const onAdded = vi.fn<(contact: Contact) => void>();
const onGroupInvite = vi.fn();
const props = { onCancel: () => {}, onAdded, onGroupInvite };

// Without the reset, the checks for exactly one call would also count contacts added by earlier
// tests, and a code still held up could be read by the next scan.
beforeEach(() => {
  onAdded.mockReset();
  holdCode(null);
});

/**
 * Waits for the button, since the step that shows it may still be loading.
 */
const press = async (name: string | RegExp) =>
  fireEvent.click(await screen.findByRole("button", { name }));

/** By the button of an alert, which then goes away. */
async function answer(name: string): Promise<void> {
  await press(name);
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
}

/**
 * Works only from the menu, because it first presses the card for meeting in person. On the
 * scanning page itself, press the scan button alone.
 */
async function scan(code: string): Promise<void> {
  holdCode(code);
  await press(/^In person/);
  await press("Scan the contact's QR code");
}

test("who is scanned is a verified contact, and the camera goes off", async () => {
  await renderScreen(<AddContactScreen {...props} />);
  // Somebody else's identity, made on the spot. Its Orvel ID and public key are still used after
  // the release.
  const ben = createIdentity("self");
  releaseIdentity(ben);
  await scan(encodeIdentityQR(ben));
  await screen.findByText("IDENTITY VERIFIED");
  await waitFor(() => expect(openCameras()).toBe(0));
  expect(await getContact(ben.orvelId)).toMatchObject({ verified: true });
  await press("Open chat with the added contact");
  expect(onAdded).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ orvelId: ben.orvelId }),
  );
});

// The same conflict is answered both ways: cancelling must leave the stored key alone, and only
// trusting the QR may replace it.
test("another key under a known Orvel ID changes nothing unless the user says so", async () => {
  await renderScreen(<AddContactScreen {...props} />);
  const ben = await addPerson("Ben");
  const publicKeyB64 = otherKeyOf(ben);
  const { orvelId } = ben;
  await scan(encodeIdentityQR({ orvelId, publicKeyB64 }));
  await answer("Cancel");
  await screen.findByText("YOUR ORVEL ID");
  expect(await getContact(orvelId)).toMatchObject({ publicKeyB64: ben.publicKeyB64 });

  // Cancelling led back to the page with the user's own code, not to the menu, so scan() can't be
  // used here. The code is still held up.
  await press("Scan the contact's QR code");
  await answer("Trust the QR");
  await screen.findByText("Contact added");
  expect(await getContact(orvelId)).toMatchObject({ publicKeyB64 });
});

test("the code of a group leads there", async () => {
  await renderScreen(<AddContactScreen {...props} />);
  const invite = { groupId: "g1", groupName: "Hikers", adminId: "ABC-DEFG-HJKM" };
  await scan(encodeGroupInviteLinkUniversal(invite));
  await waitFor(() => expect(onGroupInvite).toHaveBeenCalledExactlyOnceWith(invite));
});

test("a code that isn't ours is refused, and the camera goes off", async () => {
  await renderScreen(<AddContactScreen {...props} />);
  await scan("https://example.org");
  await screen.findByText("This QR code does not belong to Corvane.");
  await waitFor(() => expect(openCameras()).toBe(0));
  await answer("OK");
  await screen.findByText("YOUR ORVEL ID");
});

// With an ID given, the form is open from the start, so no card of the menu is pressed.
test("an ID that is known from elsewhere is filled in", async () => {
  await renderScreen(<AddContactScreen {...props} orvelId="ABC-DEFG-HJKM" />);
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "ORVEL ID" });
  expect(field.value).toBe("ABC-DEFG-HJKM");
});

// Adding a known person isn't an error: onAdded is called all the same, and the nickname is stored
// without the blank typed after it.
test("somebody who is known already gets the nickname that was entered", async () => {
  await renderScreen(<AddContactScreen {...props} />);
  const { orvelId } = await addPerson("Ben");
  await press(/^By Orvel ID/);
  await userEvent.type(screen.getByRole("textbox", { name: "ORVEL ID" }), orvelId);
  await userEvent.type(screen.getByRole("textbox", { name: "NICKNAME (OPTIONAL)" }), "Benny ");
  await press("Add contact");
  await waitFor(() => expect(onAdded).toHaveBeenCalledOnce());
  expect(onAdded).toHaveBeenCalledWith(expect.objectContaining({ orvelId, name: "Benny" }));
  expect(await getContact(orvelId)).toMatchObject({ nickname: "Benny" });
});

test("only an ID or address can be added; a pasted link fills it in, or says it all", async () => {
  const read = vi.spyOn(clipboard, "read");
  const { identity } = await renderScreen(<AddContactScreen {...props} />);
  await press(/^By Orvel ID/);
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "ORVEL ID" });
  // ariaDisabled is null or a text, so this counts on an enabled button having no such attribute:
  // even "false" would read as disabled.
  const isReady = () => !screen.getByRole("button", { name: "Add contact" }).ariaDisabled;
  // One character short: the last group has three of its four. The "m" typed next completes it,
  // and the field shows capitals.
  await userEvent.type(field, "abc-defg-hjk");
  expect(screen.getByRole("alert").textContent).toContain("Invalid format");
  expect(isReady()).toBe(false);
  await userEvent.type(field, "m");
  expect(field.value).toBe("ABC-DEFG-HJKM");
  expect(isReady()).toBe(true);

  await userEvent.clear(field);
  // Blanks in place of dashes are accepted too.
  await userEvent.type(field, "abc defg hjko"); // as it was read out
  expect(isReady()).toBe(true);

  // The link is found in the middle of other text. It is the user's own, so the ID is filled in,
  // and the refusal comes only with the button.
  read.mockResolvedValue(`Add me: ${encodeIdentityLink(identity)}\nGet it: https://a.example`);
  await press("Paste ID from clipboard");
  await waitFor(() => expect(field.value).toBe(identity.orvelId));
  await press("Add contact");
  await screen.findByText("Cannot add your own Orvel ID as a contact.");
  await answer("OK");

  const ben = createIdentity("self");
  releaseIdentity(ben);
  const relay = { onion: `${"b".repeat(56)}.onion` };
  const mailboxRootB64 = ben.publicKeyB64; // any 32 bytes
  // With a relay and a mailbox root the link says it all: the contact is added without pressing
  // the button, but stays unverified, unlike one who was scanned.
  read.mockResolvedValue(encodeIdentityLink({ ...ben, relay, mailboxRootB64 }));
  await press("Paste ID from clipboard");
  await waitFor(() => expect(onAdded).toHaveBeenCalledOnce());
  const stored = await getContact(ben.orvelId);
  expect(stored).toMatchObject({ relayOnion: relay.onion, verified: false });

  const publicKeyB64 = otherKeyOf(stored as Contact);
  const { orvelId } = ben;
  // Same ID, different key: a pasted link must warn rather than replace the key stored a moment
  // ago.
  read.mockResolvedValue(encodeIdentityLink({ orvelId, publicKeyB64, relay, mailboxRootB64 }));
  await press("Paste ID from clipboard");
  await screen.findByText(/with a DIFFERENT public key/);
});
