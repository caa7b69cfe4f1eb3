import { expect, it } from "vitest";
import { diagReportText, noteError, useConnectionDiag } from "./diagnostics";

it.each([
  [new Error("gone"), "relay: gone"],
  ["gone", "relay: gone"],
  [{ code: "peer" }, 'relay: {"code":"peer"}'],
  [undefined, "relay: undefined"],
  ["x".repeat(300), `relay: ${"x".repeat(300)}`],
  ["x".repeat(301), `relay: ${"x".repeat(300)}…`],
])("notes the error %j", (error, text) => {
  noteError("relay", error);
  expect(useConnectionDiag.getState().lastError).toBe(text);
});

it("hides the own id everywhere in the report", () => {
  const input = {
    appVersion: "1.2.3",
    platform: "android",
    transport: "obfs4",
    progress: 45,
    tor: "starting",
    relay: "down",
    lastError: "relay: no ME here",
    redact: "ME",
  } as const;
  const lines = [
    "Corvane 1.2.3 (android)",
    "Tor: obfs4 · 45% · starting",
    "Relay: down",
    "Error: relay: no [id] here",
  ];
  expect(diagReportText({ ...input, torLog: [] }).split("\n")).toEqual(lines);
  const withLog = diagReportText({ ...input, torLog: ["one", "for ME and ME"] });
  expect(withLog.split("\n")).toEqual([...lines, "Tor log:", "one", "for [id] and [id]"]);
});
