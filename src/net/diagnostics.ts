import { create } from "zustand";

type TorDiagState = "starting" | "ready" | "failed";
type RelayDiagState = "down" | "connected" | "authenticated";

interface ConnectionDiag {
  tor: TorDiagState;
  relay: RelayDiagState;
  /** "<source>: <message>" of the last failure; only ever replaced. */
  lastError: string | null;
}

interface DiagReportInput extends ConnectionDiag {
  appVersion: string;
  platform: string;
  transport: string;
  progress: number;
  torLog?: readonly string[];
  /** Replaced by "[id]" wherever it stands. */
  redact: string | null;
}

const MAX_MESSAGE_LENGTH = 300;

export const useConnectionDiag = create<ConnectionDiag>(() => ({
  tor: "starting",
  relay: "down",
  lastError: null,
}));

export function noteTor(tor: TorDiagState): void {
  if (useConnectionDiag.getState().tor !== tor) useConnectionDiag.setState({ tor });
}

export function noteRelay(relay: RelayDiagState): void {
  if (useConnectionDiag.getState().relay !== relay) useConnectionDiag.setState({ relay });
}

export function noteError(source: string, error: unknown): void {
  const message = textOf(error);
  const short =
    message.length > MAX_MESSAGE_LENGTH ? `${message.slice(0, MAX_MESSAGE_LENGTH)}…` : message;
  useConnectionDiag.setState({ lastError: `${source}: ${short}` });
}

/** Until the first connection it isn't, though nothing has failed yet. */
export const isRelayUp = (): boolean => useConnectionDiag.getState().relay !== "down";

/** The relay's refusals are objects. */
function textOf(error: unknown): string {
  if (error instanceof Error) return error.message;
  if (typeof error === "string") return error;
  try {
    return JSON.stringify(error) ?? String(error);
  } catch {
    return String(error);
  }
}

const IPV4 = "(?!0\\.)\\d{1,3}(?:\\.\\d{1,3}){3}"; // Tor's own version begins with 0
const GROUPS = "[0-9a-f]{1,4}(?::[0-9a-f]{1,4})*";
/** The end may be written like an IPv4 address. */
const IPV6 = `(?:(?:${GROUPS})?::(?:(?:[0-9a-f]{1,4}:)*${IPV4}|${GROUPS})?|(?:[0-9a-f]{1,4}:){6}(?:${IPV4}|[0-9a-f]{1,4}:[0-9a-f]{1,4}))`;
const FINGERPRINT = "\\$?[0-9A-F]{40}(?:[~=]\\w+)?";

/** What tells where somebody is, or by which bridge and to whose relay they go. */
const ADDRESSES: readonly RegExp[] = [
  new RegExp(
    `(?<![\\w.])\\[?(?:${IPV4}|${IPV6})\\]?(?::\\d+)?(?: ${FINGERPRINT})?(?: [\\w-]+=\\S+)*`,
    "gi",
  ),
  new RegExp(`(?<!\\w)${FINGERPRINT}`, "g"),
  /\b(?:cert|fingerprint|fronts?|ice|url)=\S+/gi,
  /\b[a-z2-7]{16,56}\.onion\b/gi,
];

const withoutAddresses = (text: string): string =>
  ADDRESSES.reduce((rest, address) => rest.replace(address, "[address]"), text);

export const namesAddress = (text: string): boolean => withoutAddresses(text) !== text;

/** Of a message that was cut off, the last word may be half an address. */
const withoutHalfWord = (error: string): string => error.replace(/\S+…$/, "…");

/** What the user can copy for support. */
export function diagReportText(input: DiagReportInput): string {
  const torLog = input.torLog ?? [];
  const report = [
    `Corvane ${input.appVersion} (${input.platform})`,
    `Tor: ${input.transport} · ${input.progress}% · ${input.tor}`,
    `Relay: ${input.relay}`,
    `Error: ${withoutHalfWord(input.lastError ?? "-")}`,
    ...(torLog.length > 0 ? ["Tor log:", ...torLog] : []),
  ].join("\n");
  const named = input.redact ? report.replaceAll(input.redact, "[id]") : report;
  return withoutAddresses(named);
}
