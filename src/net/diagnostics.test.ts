/*
 * Checks what is noted of a failure and what the copied report reveals. Errors go through the
 * shared store, where the last one replaces the one before; the report is built from its input
 * alone, so those tests need no store.
 */
import { expect, it } from "vitest";
import { diagReportText, noteError, useConnectionDiag } from "./diagnostics";

// JSON has no text for undefined, so it is written by String instead. Exactly 300 characters stay
// whole and the 301st brings the ellipsis; the source in front isn't counted.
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
  // An empty log leaves out its heading as well.
  expect(diagReportText({ ...input, torLog: [] }).split("\n")).toEqual(lines);
  const withLog = diagReportText({ ...input, torLog: ["one", "for ME and ME"] });
  expect(withLog.split("\n")).toEqual([...lines, "Tor log:", "one", "for [id] and [id]"]);
});

it("says nothing of where somebody is, or of their way into Tor", () => {
  // 56 characters before the ending, the most that the pattern for onion names takes.
  const onion = `${"a2".repeat(28)}.onion`;
  // The time and Tor's version look much like addresses and have to stay readable. In the bridge
  // line, the address takes the port, fingerprint and parameters after it along into one
  // replacement.
  const torLog = [
    "10:04:00.123 [notice] Tor 0.4.8.12 opens a connection to 203.0.113.7:9001",
    "[warn] Bridge obfs4 [2001:db8::1]:443 2622733ECDCB29F2ACC5AF68F1D352AC19720524 cert=a/b+c iat-mode=0 failed",
    `no answer from ${onion}:80, $2622733ECDCB29F2ACC5AF68F1D352AC19720524~name at 203.0.113.8`,
    "snowflake: url=https://broker.example/ is blocked",
    "peer:203.0.113.9, peer:2001:db8::1, ::ffff:203.0.113.9 and [64:ff9b::1:203.0.113.9]:443",
  ];
  // Cut to 40 characters, the name has lost its ".onion" and no address pattern finds it, so the
  // whole last word before the ellipsis has to go.
  const report = diagReportText({
    appVersion: "1.2.3",
    platform: "android",
    transport: "obfs4",
    progress: 45,
    tor: "starting",
    relay: "down",
    lastError: `relay: http://${onion.slice(0, 40)}…`,
    redact: null,
    torLog,
  });
  expect(report.split("\n").slice(3)).toEqual([
    "Error: relay: …",
    "Tor log:",
    "10:04:00.123 [notice] Tor 0.4.8.12 opens a connection to [address]",
    "[warn] Bridge obfs4 [address] failed",
    "no answer from [address]:80, [address] at [address]",
    "snowflake: [address] is blocked",
    "peer:[address], peer:[address], [address] and [address]",
  ]);
});
