/*
 * Follows four messages into one open chat: one while it's seen, one while the app is away, one
 * behind the lock and one after the PIN. For each it checks the read receipts, the count of unread
 * messages and what is announced to a screen reader. The chat stays on the stack throughout, so
 * only the lock and the absence can make the difference.
 */
import { act, screen, waitFor } from "@testing-library/react";
import { AccessibilityInfo } from "react-native";
import { beforeEach, expect, test, vi } from "vitest";
import { pause } from "@/platform/time/pause";
import { sendReadReceipts } from "@/socket/controlMessages";
import { useConnection } from "@/store/connection";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { leaveAndReturn, PIN, renderLocked, unlock } from "../../test/lockedShell";
import { addPerson } from "../../test/renderScreen";
import { push } from "./navigation";

// The real functions still run; the spy only records their calls.
vi.mock("@/socket/controlMessages", { spy: true });
const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");

beforeEach(() => vi.clearAllMocks());

test("what comes into an open chat while the app is away, or locked, is neither read aloud nor read", async () => {
  let chatId = "";
  await renderLocked(async () => {
    const ben = await addPerson("Ben");
    chatId = ben.orvelId;
    await usePreferences.getState().set("readReceipts", true);
    // Otherwise nothing is drawn while the app is away, and no chat would be there that could read
    // the message.
    await usePreferences.getState().set("hideRecents", false);
    push({ name: "chat", contact: ben });
  });
  const arrive = (body: string) => {
    const message = { id: body, chatId, senderId: chatId, body, createdAt: Date.now() } as const;
    return useMessages.getState().appendReceived({ ...message, direction: "in" });
  };
  // The IDs of all receipts in the order of sending, however they were split into calls.
  const told = () => vi.mocked(sendReadReceipts).mock.calls.flatMap(([, ids]) => ids);
  await unlock(PIN);
  act(() => useConnection.setState({ online: true }));
  await act(() => arrive("hello"));
  await waitFor(() => expect(told()).toEqual(["hello"]));

  await leaveAndReturn(() => arrive("secret"));
  await act(() => arrive("another"));
  await act(() => pause(100));
  expect(told()).toEqual(["hello"]);
  // "secret" and "another"; "hello" was read before the app was left.
  expect(useMessages.getState().unreadCounts[chatId]).toBe(2);
  expect(announce.mock.calls.flat().join()).not.toMatch(/secret|another/);

  await unlock(PIN);
  // The receipts held back are sent once the chat is seen again, and "hello" isn't sent twice.
  await waitFor(() => expect(told()).toEqual(["hello", "secret", "another"]));
  await waitFor(() => expect(useMessages.getState().unreadCounts[chatId]).toBe(0));
  await screen.findByText("another");
  await act(() => arrive("seen"));
  await waitFor(() => expect(announce).toHaveBeenCalledWith("Ben: seen"));
  act(() => useConnection.setState({ online: false }));
});
