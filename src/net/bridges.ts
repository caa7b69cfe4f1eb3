import { BUILT_IN_BRIDGES } from "@/config";

/** Bridge lines: what a user pastes, what is built in, and what Tor is told of them. */

export const CONNECTION_MODES = ["auto", "direct", "snowflake", "obfs4", "meek", "custom"] as const;
export type ConnectionMode = (typeof CONNECTION_MODES)[number];
export type Transport = Exclude<ConnectionMode, "auto">;

export const AUTO_ORDER: readonly Transport[] = ["direct", "snowflake", "obfs4", "meek"];
const SUPPORTED_PTS = ["obfs4", "webtunnel", "snowflake", "meek_lite"] as const;
export const MAX_CUSTOM_BRIDGES = 20;
const MAX_LINE_LENGTH = 1500;

const IPV4 = "\\d{1,3}(?:\\.\\d{1,3}){3}";
const IPV6 = "\\[[0-9A-Fa-f:.]+\\]";
const PARAMETER = "[\\w-]+=[\\w+/=:.,~%?&@[\\]-]+";
/** A bridge stands in Tor's configuration as it is, so nothing else may pass. */
const BRIDGE_LINE = new RegExp(
  `^(?:(?:${SUPPORTED_PTS.join("|")}) )?(?:${IPV4}|${IPV6}):\\d{1,5}(?: [0-9A-Fa-f]{40})?(?: ${PARAMETER})*$`,
);

export const isConnectionMode = (value: unknown): value is ConnectionMode =>
  CONNECTION_MODES.some((mode) => mode === value);

function ptOfLine(line: string): string | null {
  const [first] = line.split(" ");
  return SUPPORTED_PTS.find((name) => name === first) ?? null;
}

/** Null for a line that is no bridge. */
export function normalizeBridgeLine(line: string): string | null {
  const normalized = line
    .trim()
    .replace(/^bridge[ \t]+/i, "")
    .replace(/[ \t]+/g, " ");
  return normalized.length <= MAX_LINE_LENGTH && BRIDGE_LINE.test(normalized) ? normalized : null;
}

/** Empty lines and comments count for nothing, a bridge that stands there twice counts once. */
export function parseBridgeLines(text: string): { lines: string[]; rejected: number } {
  const written = text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "" && !line.startsWith("#"));
  const bridges = written.map(normalizeBridgeLine).filter((line) => line !== null);
  return {
    lines: [...new Set(bridges)].slice(0, MAX_CUSTOM_BRIDGES),
    rejected: written.length - bridges.length,
  };
}

export function bridgeLinesFor(transport: Transport, custom: readonly string[]): string[] {
  if (transport === "direct") return [];
  if (transport !== "custom") return [...BUILT_IN_BRIDGES[transport]];
  return custom.map(normalizeBridgeLine).filter((line) => line !== null);
}

export const ptsNeeded = (lines: readonly string[]): string[] => [
  ...new Set(lines.map(ptOfLine).filter((name) => name !== null)),
];

/** Tor's own options. Null when a transport that is needed has no entry, as it didn't start. */
export function torrcFor(
  lines: readonly string[],
  entries: Readonly<Record<string, string>>,
): string[] | null {
  if (lines.length === 0) return ["UseBridges 0"];
  const needed = ptsNeeded(lines);
  if (needed.some((name) => !entries[name])) return null;
  return [
    ...needed.map((name) => `ClientTransportPlugin ${name} ${entries[name]}`),
    ...lines.map((line) => `Bridge ${line}`),
    "UseBridges 1",
  ];
}

export function nextAutoTransport(transport: Transport): Transport | null {
  const at = AUTO_ORDER.indexOf(transport);
  return at < 0 ? null : (AUTO_ORDER[at + 1] ?? null);
}

/** Whoever starts without a network gets through by any way, once there is one: that says little. */
const MIN_BRIDGED_STARTS = 2;
/** Bridges are slow, and may not be needed any more. */
const DIRECT_EVERY = 10;

/** `bridgedStarts`: so many in a row have got through by a bridge. */
export function initialTransport(
  mode: ConnectionMode,
  lastWorking: Transport | null,
  bridgedStarts: number,
): Transport {
  if (mode !== "auto") return mode;
  const needsBridge = bridgedStarts >= MIN_BRIDGED_STARTS && (bridgedStarts + 1) % DIRECT_EVERY > 0;
  return needsBridge && lastWorking && AUTO_ORDER.includes(lastWorking) ? lastWorking : "direct";
}
