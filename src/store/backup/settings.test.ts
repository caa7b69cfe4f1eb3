/*
 * Restores a backup over preferences already set and checks what comes of both: the lists are
 * joined, an end time set on the phone stays, and values of a wrong kind change nothing.
 */
import { expect, test } from "vitest";
import { usePreferences } from "../preferences";
import { restoreSettings } from "./settings";

test("a backup's mutes join those of the phone, and only what has a meaning is taken", async () => {
  const { set } = usePreferences.getState();
  await set("mutedChats", ["other profile", "both"]);
  // "unmuted" has an end here without being muted, so its 6 is not carried over.
  await set("mutedChatsUntil", { both: 5, unmuted: 6 });
  await set("mutedChannels", ["news"]);
  await restoreSettings({
    mutedChats: ["both", "restored", "unmuted", 7],
    mutedChatsUntil: { both: 9, restored: 8, "other profile": 9 },
    mutedChannels: "all",
    photoVis: "everything",
    language: "xx",
    readReceipts: true,
  });
  expect(usePreferences.getState()).toMatchObject({
    mutedChats: ["other profile", "both", "restored", "unmuted"],
    mutedChatsUntil: { both: 5, restored: 8 },
    mutedChannels: ["news"],
    photoVis: "contacts",
    language: "en",
    readReceipts: true,
  });
});
