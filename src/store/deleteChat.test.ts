/*
 * Lets a text arrive in the middle of a deletion, after the chat was cleared and before it would
 * be hidden, by holding the chat's session lock, and expects both the text and the chat to stay.
 */
import { expect, test, vi } from "vitest";
import { loadMessagesByChat } from "@/db/local";
import { withSessionLock } from "@/socket/sessions/lock";
import "@/start/hookOwners";
import { addPeer } from "../../test/fakeRelay";
import { useContacts } from "./contacts";
import { deleteChat } from "./deleteChat";
import { useMessages } from "./messages";

test("a text that is being read as its chat is deleted stays, and the chat with it", async () => {
  const { orvelId: chatId } = await addPeer();
  const receive = (body: string) =>
    useMessages
      .getState()
      .appendReceived({ id: body, chatId, direction: "in", body, createdAt: Date.now() });
  const texts = async () => (await loadMessagesByChat(chatId)).map(({ body }) => body);
  const isHidden = () => useContacts.getState().get(chatId)?.hidden ?? false;
  await receive("old");
  let deleting: Promise<void> | undefined;
  await withSessionLock(chatId, async () => {
    deleting = deleteChat(chatId);
    // "new" may come only once "old" is gone from the database, or the same clearing could take it
    // too.
    await vi.waitFor(async () => expect(await texts()).toEqual([]));
    await receive("new");
  });
  await deleting;
  expect([await texts(), isHidden()]).toEqual([["new"], false]);
  await deleteChat(chatId);
  expect([await texts(), isHidden()]).toEqual([[], true]);
});
