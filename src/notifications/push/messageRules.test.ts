/*
 * Goes through the rules for notifying, one change to a common message per row. The message
 * mentions Ben and contains "auditorium" in capitals, so that case is tested along the way.
 */
import { expect, test } from "vitest";
import { isWorthNotifying } from "./messageRules";

/**
 * The blank keyword must count as none; otherwise it would match any text with a space.
 */
const message = {
  text: "See you at the AUDITORIUM, @Ben Smith",
  chatId: "anna",
  isMuted: false,
  ownName: "Ben",
  openChatId: null as string | null,
  preferences: { notifMaster: true, notifKeywords: [" "], mentionsOnlyChats: [] as string[] },
};
const off = { ...message.preferences, notifMaster: false };
const mentionsOnly = { ...message.preferences, mentionsOnlyChats: ["anna"] };
/**
 * Trimmed and in lower case this is "audit", which is found inside "auditorium".
 */
const keyword = { notifKeywords: [" Audit "] };

// A row's `preferences` replace the whole object, so they are built from complete ones.
test.each([
  ["any message", {}, true],
  ["a muted chat", { isMuted: true }, false],
  ["notifications switched off", { preferences: off }, false],
  ["a keyword in a muted chat", { isMuted: true, preferences: { ...off, ...keyword } }, true],
  [
    "a keyword in the open chat",
    { openChatId: "anna", preferences: { ...off, ...keyword } },
    false,
  ],
  ["another chat that is open", { openChatId: "ben" }, true],
  ["a mention where only those count", { preferences: mentionsOnly }, true],
  ["no mention there", { preferences: mentionsOnly, ownName: "Smith" }, false],
  ["a user without a name there", { preferences: mentionsOnly, ownName: " " }, false],
])("%s", (_, change, notifies) => {
  expect(isWorthNotifying({ ...message, ...change })).toBe(notifies);
});
