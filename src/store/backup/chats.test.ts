/*
 * Lets the storage hang under fake timers to show that a chat reader waits out its time limit
 * once, not once for each chat.
 */
import { expect, test, vi } from "vitest";
import { setFault } from "@/platform/faults";
import type { Contact } from "@/types/contact";
import { useContacts } from "../contacts";
import { chatReader } from "./chats";

test("a storage that hangs is waited for once, and its chats are named as missing", async () => {
  const contacts = ["Ann", "Ben"].map((name) => ({ orvelId: name, name }) as Contact);
  useContacts.setState({ contacts });
  setFault("sqlite", "hang");
  vi.useFakeTimers();
  const { read, finish } = chatReader();
  const hear = vi.fn();
  void read("Ann").then(hear);
  // The limit is 120 000 ms, so a second before it nothing may have come.
  await vi.advanceTimersByTimeAsync(119_000);
  expect(hear).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(hear).toHaveBeenCalledWith([]);
  // Answers without the clock moving on, since the reader remembers the hang.
  expect(await read("Ben")).toEqual([]);
  expect(finish()).toEqual(["Ann", "Ben"]);
});
