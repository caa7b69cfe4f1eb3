/*
 * Follows bridge lines from the pasted text to the options that Tor is given, and checks the order
 * in which transports are tried. Addresses come from the ranges reserved for documentation.
 */
import { expect, it } from "vitest";
import {
  bridgeLinesFor,
  nextAutoTransport,
  normalizeBridgeLine,
  parseBridgeLines,
  ptsNeeded,
  torrcFor,
} from "./bridges";

const FINGERPRINT = "0123456789abcdefABCD0123456789abcdefABCD";
const OBFS4 = `obfs4 192.0.2.1:443 ${FINGERPRINT} cert=a+b/c= iat-mode=0`;

// The line break must not be folded into a space: the rest would then pass as a parameter, and
// left as it is it would begin an option of its own in Tor's configuration. The last line is
// well-formed but too long.
it.each([
  [` Bridge  ${OBFS4}\t`, OBFS4],
  ["192.0.2.1:443", "192.0.2.1:443"],
  [
    "webtunnel [2001:db8::1]:443 url=https://a.example/x",
    "webtunnel [2001:db8::1]:443 url=https://a.example/x",
  ],
  ["obfs4 host.example:443", null],
  ["OBFS4 192.0.2.1:443", null],
  ["obfs4 192.0.2.1:443 cert=a\nUseBridges=0", null],
  ['obfs4 192.0.2.1:443 cert="a"', null],
  ["obfs4 192.0.2.1:443 cert=a#b", null],
  [`192.0.2.1:443 a=${"x".repeat(1500)}`, null],
])("reads the bridge line %j", (line, bridge) => {
  expect(normalizeBridgeLine(line)).toBe(bridge);
});

it("keeps twenty different bridges of a pasted text", () => {
  const lines = Array.from({ length: 25 }, (_, i) => `192.0.2.${i}:443`);
  // Of 27 lines that count, 26 are bridges, so one is rejected. The repeated one and the five
  // above the limit are dropped without counting as rejected.
  const text = ["# mine", "", ...lines, lines[0], "nonsense"].join("\r\n");
  expect(parseBridgeLines(text)).toEqual({ lines: lines.slice(0, 20), rejected: 1 });
});

it("tells Tor of the transports and then of the bridges", () => {
  // The repeated bridge asks for its transport only once, and the line without a transport asks
  // for none.
  const lines = [OBFS4, "webtunnel 192.0.2.2:443", "192.0.2.3:443", OBFS4];
  const entries = { obfs4: "socks5 127.0.0.1:1", webtunnel: "socks5 127.0.0.1:2" };
  expect(torrcFor(lines, entries)).toEqual([
    "ClientTransportPlugin obfs4 socks5 127.0.0.1:1",
    "ClientTransportPlugin webtunnel socks5 127.0.0.1:2",
    ...lines.map((line) => `Bridge ${line}`),
    "UseBridges 1",
  ]);
  // One missing transport withholds the whole configuration, not just its own lines.
  expect(torrcFor(lines, { obfs4: "socks5 127.0.0.1:1" })).toBeNull();
  expect(torrcFor([], {})).toEqual(["UseBridges 0"]);
});

it.each([
  ["obfs4", 7, ["obfs4"]],
  ["snowflake", 2, ["snowflake"]],
  ["meek", 1, ["meek_lite"]],
] as const)("has well-formed bridges of its own for %s", (transport, count, needed) => {
  const lines = bridgeLinesFor(transport, []);
  // Built-in lines are handed out without being normalized, so they have to be in that form
  // already.
  expect(lines.map(normalizeBridgeLine)).toEqual(lines);
  expect(lines).toHaveLength(count);
  expect(ptsNeeded(lines)).toEqual(needed);
});

it("knows what to try after each transport", () => {
  // "custom" is not in the automatic order; its index of -1 plus one would otherwise lead to
  // "direct".
  expect((["direct", "obfs4", "meek", "custom"] as const).map(nextAutoTransport)).toEqual([
    "snowflake",
    "meek",
    null,
    null,
  ]);
});
