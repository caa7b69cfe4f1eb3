/*
 * Checks the functions that build, filter and cut search results, and the short time shown with
 * them. They take their data as arguments, so one contact, one group and six messages are enough
 * and no screen is drawn. The messages are chosen so that the expected lists can be written out in
 * full.
 */
import { expect, test } from "vitest";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import type { Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";
import { foundTime } from "./foundTime";
import { describeHits, excerptOf, findNames, fitsFilter, type SearchFilter } from "./results";

const ben: Contact = {
  orvelId: "7QK-2M4X-9PZD",
  publicKeyB64: "key",
  name: "Ben",
  verified: true,
  addedAt: 1,
};
const climbers: Group = { id: "group_1", name: "Climbers", members: [], createdAt: 1 };
const searched = { contacts: [ben], groups: [climbers] };

/**
 * The given fields are spread last and win over these defaults.
 */
const hit = (id: string, fields: Partial<Message>): Message => ({
  id,
  chatId: ben.orvelId,
  direction: "in",
  body: "",
  createdAt: 1,
  ...fields,
});
/**
 * A file is known in three ways, each present here: by the start of its body, by its type or by an
 * attachment.
 */
const HITS = [
  hit("text", { body: "the report is late" }),
  hit("in a group", { body: "[file:Report.pdf:blob:x]", chatId: climbers.id }),
  hit("sent", { body: "report.doc", type: "file", direction: "out" }),
  hit("received", {
    type: "file",
    chatId: "nobody",
    attachments: [{ type: "file", uri: "blob:x", fileName: "reports.zip" }],
  }),
  hit("passed on", { body: "[contact:Report Cleo:8QK-2M4X-9PZD]" }),
  hit("nothing to show", { body: "[viewonce]" }),
];

test("a hit tells what it is and where it stands", () => {
  const shown = describeHits(searched, HITS).map((result) =>
    "message" in result ? [result.kind, result.text, result.chat.name] : result.kind,
  );
  // Six hits give five results, as the last has no text to show. The chat "nobody" is unknown and
  // goes by its id.
  expect(shown).toEqual([
    ["message", "the report is late", "Ben"],
    ["file", "Report.pdf", "Climbers"],
    ["file", "report.doc", "Ben"],
    ["file", "reports.zip", "nobody"],
    ["message", "👤 Report Cleo · 8QK-2M4X-9PZD", "Ben"],
  ]);
});

test.each<[SearchFilter, string[]]>([
  ["all", ["person", "group", "message", "file", "file", "file", "message"]],
  ["people", ["person"]],
  ["groups", ["group"]],
  ["messages", ["message", "message"]],
  ["files", ["file", "file", "file"]],
])("the filter %s leaves %j", (filter, kinds) => {
  // An empty query finds all names, so the person and the group stand before the five described
  // hits.
  const all = [...findNames(searched, ""), ...describeHits(searched, HITS)];
  expect(all.filter((one) => fitsFilter(one, filter)).map(({ kind }) => kind)).toEqual(kinds);
});

test("names are found in any case", () => {
  expect(findNames(searched, " CLIMB ")).toEqual([{ kind: "group", group: climbers }]);
  // This is a part of Ben's id, not of his name.
  expect(findNames(searched, "2m4x")).toEqual([{ kind: "person", contact: ben }]);
});

test("an excerpt holds the match, however far back it is", () => {
  expect(excerptOf("See\n\nthe Report", " report ")).toEqual({
    before: "See the ",
    match: "Report",
    after: "",
  });
  // The match stands at 5,000, far past the 60 up to which the start is kept whole, so 30
  // characters remain after the ellipsis.
  const far = excerptOf(`${"word ".repeat(1_000)}needle${" word".repeat(1_000)}`, "needle");
  expect(far.match).toBe("needle");
  expect(far.before).toMatch(/^….{30}$/);
  expect(far.after.length).toBeLessThan(300);
  expect(excerptOf("nothing", "needle")).toEqual({ before: "nothing", match: "", after: "" });
});

test("a message from just before midnight shows its weekday, an old one its date", () => {
  const now = new Date(2026, 2, 12, 0, 5).getTime();
  expect(foundTime(now, now)).toMatch(/\d{2}:\d{2}/);
  // Ten minutes before 00:05 is 23:55 of the day before: less than a day ago, yet another date, so
  // the weekday is shown.
  expect(foundTime(now - 10 * 60_000, now)).toMatch(/^\p{L}+\.?$/u);
  expect(foundTime(now - 8 * DAY_MS, now)).toMatch(/^\d{2}\D\d{2}/);
});
