/*
 * Pins when a mute holds, alike for chats and contacts, and how withChatMute changes the list and
 * the ends together.
 */
import { expect, test } from "vitest";
import { isChatMutedNow, isContactMutedNow, withChatMute } from "./muteRules";

const NOW = 1_000;

// The end itself is no longer muted: at 1,000, an end of 1,001 holds and one of 1,000 doesn't.
test.each([
  { until: undefined, muted: true },
  { until: null, muted: true },
  { until: 0, muted: true },
  { until: NOW + 1, muted: true },
  { until: NOW, muted: false },
  { until: NOW - 1, muted: false },
])("a mute until $until holds: $muted", ({ until, muted }) => {
  const mutedChatsUntil: Record<string, number> = until == null ? {} : { anna: until };
  expect(isChatMutedNow({ mutedChats: ["anna"], mutedChatsUntil }, "anna", NOW)).toBe(muted);
  expect(isContactMutedNow({ muted: true, mutedUntil: until }, NOW)).toBe(muted);
  expect(isContactMutedNow({ muted: false, mutedUntil: until }, NOW)).toBe(false);
});

test("muting a chat replaces its earlier mute, and unmuting leaves nothing of it", () => {
  const before = { mutedChats: ["anna", "ben"], mutedChatsUntil: { anna: 5, ben: 6 } };
  // Without a new end, the old 5 must go too, or the open-ended mute would still run out.
  expect(withChatMute(before, "anna", true)).toEqual({
    mutedChats: ["ben", "anna"],
    mutedChatsUntil: { ben: 6 },
  });
  expect(withChatMute(before, "anna", true, 9).mutedChatsUntil).toEqual({ anna: 9, ben: 6 });
  expect(withChatMute(before, "anna", false)).toEqual({
    mutedChats: ["ben"],
    mutedChatsUntil: { ben: 6 },
  });
});
