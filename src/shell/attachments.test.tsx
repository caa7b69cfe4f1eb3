/*
 * Checks what attachments.ts hands to the socket functions, which are replaced here so that
 * nothing is sent. The stores are the real ones, and the last test relies on the subscriptions
 * that importing the module sets up.
 */
import { View } from "react-native";
import { beforeEach, expect, test, vi } from "vitest";
import { withContact } from "@/screens/chats/chat/conversation";
import { sendMedia } from "@/socket/sendMedia";
import { sendText } from "@/socket/sendText";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { addPerson, otherKeyOf, renderScreen } from "../../test/renderScreen";
import { handleMultipleFiles, shareContact } from "./attachments";

vi.mock("@/socket/sendMedia", () => ({ sendMedia: vi.fn(async () => {}) }));
vi.mock("@/socket/sendText", () => ({ sendText: vi.fn(async () => {}) }));

let ben: Contact;

// Calls recorded in one test would show up in the lastCall and calls of the next. The screen
// itself stays empty, as only Ben is needed.
beforeEach(async () => {
  vi.clearAllMocks();
  await renderScreen(async () => {
    ben = await addPerson("Ben");
    return <View />;
  });
});

// With a profile name the card carries that; without one the id stands in both places. "Boss" must
// appear in neither case.
test.each([
  ["Ana", "Ana"],
  [null, "7QK-3M9P-2XRT"],
])("a contact's card never tells the nickname: %s", async (profileName, told) => {
  const ana: Contact = {
    ...ben,
    orvelId: "7QK-3M9P-2XRT",
    name: "Boss",
    nickname: "Boss",
    profileName,
  };
  await shareContact(withContact(ben), ana);
  const text = vi.mocked(sendText).mock.lastCall?.[0].text;
  expect(text).toBe(`[contact:${told}:7QK-3M9P-2XRT]`);
});

test("documents travel as what they are, under their names or what was written to them", async () => {
  const documents = [
    { uri: "file:///a", name: "a.pdf", mimeType: "application/pdf" },
    { uri: "file:///b", name: "b.png", mimeType: "image/png" },
    { uri: "file:///c" },
  ];
  await handleMultipleFiles(withContact(ben), documents);
  await handleMultipleFiles(withContact(ben), documents, "All of them");
  const drafts = vi.mocked(sendMedia).mock.calls.map(([{ draft }]) => draft);
  // The third document has no name and gets the translated word for a file. The second call has a
  // caption, which replaces the list of names.
  expect(drafts.map(({ body }) => body)).toEqual(["a.pdf, b.png, file", "All of them"]);
  // The message is of type file, yet each attachment has a type of its own: image/png makes the
  // second an image.
  expect(drafts[0]?.attachments?.map(({ type }) => type)).toEqual(["file", "image", "file"]);
});

test("a trimmed video waits while the contact's key has to be looked at", async () => {
  const { setZeroTrust, noteDirectoryKey } = useContacts.getState();
  await setZeroTrust(ben.orvelId, true);
  // A key other than Ben's own holds back what is sent to him, so the video set next has to stay
  // pending.
  noteDirectoryKey(ben.orvelId, otherKeyOf(ben));
  useMessages.getState().setPendingVideo(ben.orvelId, "file:///film.mp4");
  expect(sendMedia).not.toHaveBeenCalled();
  // His known key is back. This change of the contacts alone sets off the sending, without another
  // call from here.
  noteDirectoryKey(ben.orvelId, ben.publicKeyB64);
  expect(vi.mocked(sendMedia).mock.lastCall?.[0].draft.mediaUri).toBe("file:///film.mp4");
  expect(useMessages.getState().pendingVideoUri).toEqual({});
});
