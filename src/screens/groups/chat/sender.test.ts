import { expect, test } from "vitest";
import type { Group } from "@/types/group";
import type { Message } from "@/types/message";
import { parsePollBody } from "../polls/pollText";
import { colorFromId, senderOf, writtenText } from "./sender";

const group: Group = {
  id: "group_1",
  name: "Friends",
  members: ["AAA-AAAA-AAAA", "BBB-BBBB-BBBB"],
  createdAt: 1,
  adminId: "AAA-AAAA-AAAA",
};
const from = (senderId: string, body: string): Message => ({
  id: "m",
  chatId: group.id,
  direction: "in",
  senderId,
  body,
  createdAt: 1,
});

test("colours stay those of earlier versions", () => {
  expect([colorFromId(""), colorFromId("abc"), colorFromId("Alexander")]).toEqual([
    "#5bf2b9",
    "#a78bfa",
    "#a78bfa",
  ]);
});

test("a message is its sender's, whatever the sender is called now", () => {
  const poll = from("AAA-AAAA-AAAA", "Alice: [poll:Lunch?|Pizza|Sushi: raw]");
  expect(parsePollBody(writtenText(poll))?.options).toEqual(["Pizza", "Sushi: raw"]);
  expect(senderOf(poll, group, () => "Ali")).toMatchObject({ name: "Ali", badge: "ADMIN" });
  expect(senderOf(from("BBB-BBBB-BBBB", "x: y"), group, () => undefined)?.name).toBe("BBB-BBBB");
  expect(writtenText({ ...poll, direction: "out", body: "a: b" })).toBe("a: b");
});
