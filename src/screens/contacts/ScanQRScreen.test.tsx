/*
 * Runs the scan screen with a fake camera, whose picture holdCode sets. The first test offers a
 * forged code for a known contact, cancels, offers it again and ends with the genuine code; the
 * second checks that a group invitation is passed on in its parts. Both start through show, as the
 * scanner appears only after the permission.
 */
import { configure, fireEvent, screen, waitFor } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { getContact } from "@/db/local";
import { encodeGroupInviteLinkUniversal, encodeIdentityQR } from "@/net/inviteLinks";
import { pause } from "@/platform/time/pause";
import { useContacts } from "@/store/contacts";
import { holdCode } from "../../../test/fakeCamera";
import { addPerson, otherKeyOf, renderScreen } from "../../../test/renderScreen";
import { ScanQRScreen } from "./ScanQRScreen";

configure({ asyncUtilTimeout: 20_000 }); // the reader has to be loaded

/**
 * How long cancel leaves the alert open while the next code is already before the camera.
 */
const A_FEW_PICTURES_MS = 1000;

const props = { onCancel: vi.fn(), onAdded: vi.fn(), onGroupInvite: vi.fn() };

// The mocks and the fake camera are shared between the tests, so calls and a code left by one
// would show up in the next.
beforeEach(() => {
  vi.clearAllMocks();
  holdCode(null);
});

async function show() {
  await renderScreen(<ScanQRScreen {...props} />);
  fireEvent.click(await screen.findByRole("button", { name: "Allow camera" }));
  await screen.findByText("POINT CAMERA AT AN ORVEL QR CODE");
}

/** Answers the alert, with another code, or none, before the camera by the time that it reads on. */
async function cancel(nextCode: string | null): Promise<void> {
  // The code is changed while the alert is still open, so the old one is out of the picture before
  // reading goes on.
  holdCode(nextCode);
  await pause(A_FEW_PICTURES_MS);
  fireEvent.click(await screen.findByRole("button", { name: "Cancel" }));
  // Waits for the alert to go, or the next search for an alert could find this one again.
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
}

test("a code is handled once, and read again after the answer; a changed key needs a yes", async () => {
  await show();
  const ben = await addPerson("Ben");
  // Unverified at first, so that verified: true at the end can only come from scanning the genuine
  // code.
  await useContacts.getState().markVerified(ben.orvelId, false);
  // The forgery has Ben's id with another key, which is what brings up the alert.
  const publicKeyB64 = otherKeyOf(ben);
  const forgery = encodeIdentityQR({ orvelId: ben.orvelId, publicKeyB64 });
  holdCode(forgery);
  const ends = `Old key: ...${ben.publicKeyB64.slice(-8)}\nNew key: ...${publicKeyB64.slice(-8)}`;
  expect((await screen.findByRole("alert")).textContent).toContain(ends);
  await cancel(null);
  holdCode(forgery);
  await screen.findByRole("alert");
  // The first alert was cancelled and the second is still open, so the old key must be in the
  // database unchanged.
  expect(await getContact(ben.orvelId)).toMatchObject({ publicKeyB64: ben.publicKeyB64 });

  await cancel(encodeIdentityQR(ben));
  await waitFor(() => expect(props.onAdded).toHaveBeenCalled());
  expect(props.onAdded).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ publicKeyB64: ben.publicKeyB64, verified: true }),
  );
});

test("an invitation to a group goes to the caller", async () => {
  await show();
  // The slash in the name would split a link's path if it weren't encoded, so this also checks
  // that the name arrives whole.
  holdCode(
    encodeGroupInviteLinkUniversal({ groupId: "g", groupName: "A/B", adminId: "ABC-DEFG-HJKM" }),
  );
  await waitFor(() => expect(props.onGroupInvite).toHaveBeenCalled());
  expect(props.onGroupInvite).toHaveBeenCalledExactlyOnceWith("g", "A/B", "ABC-DEFG-HJKM");
});
