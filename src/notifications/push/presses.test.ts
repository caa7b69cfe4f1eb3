/*
 * Checks what pressing a notification leads to: when a reply marks its chat as read, and that a
 * tap opens nothing once the decoy is there. The presses go through `takePress` with the real
 * stores, and a fake relay takes the reply.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { addPeer, goOffline, logInToFakeRelay } from "../../../test/fakeRelay";
import { setNotificationOpenChatHandler } from "./openTarget";
import { takePress } from "./presses";

const press = { notificationId: "n", data: { channelId: "news", isChannel: true }, button: null };

beforeEach(async () => {
  await vault.unlock("self");
  useIdentity.setState({ identity: createIdentity("self"), hydrated: true, status: "ready" });
});

// After the name come `notifPreview`, the text's `expiresAt` and the unread count that is left
// after the reply: 0 only where the words were shown.
test.each<[string, boolean, number | null, number]>([
  ["shown has read it", true, null, 0],
  ["hidden hasn't", false, null, 1],
  ["hidden, as it disappears, hasn't", true, Date.now() + 60_000, 1],
])("whoever answers a text whose words were %s", async (_, notifPreview, expiresAt, unread) => {
  await usePreferences.getState().hydrate();
  usePreferences.setState({ notifPreview });
  const { orvelId: chatId } = await addPeer();
  const id = `from ${chatId}`;
  const text = { id, chatId, senderId: chatId, body: "hi", createdAt: Date.now(), expiresAt };
  // Makes the chat unread first, so a 0 below can only come from the reply.
  await useMessages.getState().append({ ...text, direction: "in" });
  logInToFakeRelay();
  const data = { fromOrvelId: chatId, isGroup: false, messageId: id };
  await takePress({ notificationId: "n", data, button: "REPLY", text: "yes" });
  expect(useMessages.getState().unreadCounts[chatId] ?? 0).toBe(unread);
  goOffline();
});

test("a tap that was still looking for its chat opens nothing in the decoy", async () => {
  const open = vi.fn();
  setNotificationOpenChatHandler(open);
  await takePress(press);
  expect(open).toHaveBeenCalledExactlyOnceWith({ channelId: "news" });

  // Turns duress on while the stores are loading, when `takePress` has already passed its first
  // look at `isDuress()`. Only the check after loading can notice it.
  vi.spyOn(useContacts.getState(), "hydrate").mockImplementationOnce(async () => {
    await usePreferences.getState().setDuress(true);
    useIdentity.setState({ identity: createIdentity("self"), hydrated: true, status: "ready" });
  });
  await takePress(press);
  // Still the one call of the first press.
  expect(open).toHaveBeenCalledOnce();
});
