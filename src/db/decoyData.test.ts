import { afterEach, beforeEach, expect, test } from "vitest";
import { setFault } from "@/platform/faults";
import { userLocale } from "@/runtime/services";
import type { Message } from "@/types/message";
import { ss } from "@/utils/secureStore";
import { appendDecoyMessage, getOrCreateDecoyBlob, resetDecoyCache } from "./decoyData";

const ITEM = "orvel.duress.decoy.v1";
const HOUR_MS = 3_600_000;
const message: Message = { id: "m", chatId: "new", direction: "out", body: "hi", createdAt: 1 };

beforeEach(async () => {
  resetDecoyCache();
  await ss.delete(ITEM);
});
afterEach(() => setFault("secureStore.getItem", null));

test("the invented profile is made once, in the app's language, and kept", async () => {
  userLocale.register(async () => "it");
  const [blob, again] = await Promise.all([getOrCreateDecoyBlob(), getOrCreateDecoyBlob()]);
  expect(again).toBe(blob);
  const lists = blob.contacts.map(({ orvelId }) => blob.messagesByChat[orvelId] ?? []);
  expect(lists.map((list) => list.length)).toEqual([3, 3, 3, 3, 3]);
  expect(lists[3]?.[0]?.body).toContain("Caffè");
  const newest = lists[0]?.[2]?.createdAt ?? 0;
  expect(lists[0]?.[2]?.id).toBe("decoy-0-2");
  expect(lists[4]?.[0]).toMatchObject({ id: "decoy-4-0", createdAt: newest + 6 * HOUR_MS });
  const meetings = blob.contacts.map(({ addedAt }) => addedAt);
  expect(blob.identity?.createdAt).toBeLessThan(Math.min(...meetings));

  await Promise.all([appendDecoyMessage("new", message), appendDecoyMessage("new", message)]);
  resetDecoyCache();
  const restarted = await getOrCreateDecoyBlob();
  expect(restarted.identity).toEqual(blob.identity);
  expect(restarted.messagesByChat.new).toEqual([message, message]);
});

test("a stored profile outlives a failed read", async () => {
  const { identity } = await getOrCreateDecoyBlob();
  resetDecoyCache();
  setFault("secureStore.getItem", "fail");
  await appendDecoyMessage("new", message);
  setFault("secureStore.getItem", null);
  resetDecoyCache();
  expect((await getOrCreateDecoyBlob()).identity).toEqual(identity);
});
