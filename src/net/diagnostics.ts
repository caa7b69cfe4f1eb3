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

/** What the user can copy for support. */
export function diagReportText(input: DiagReportInput): string {
  const torLog = input.torLog ?? [];
  const report = [
    `Corvane ${input.appVersion} (${input.platform})`,
    `Tor: ${input.transport} · ${input.progress}% · ${input.tor}`,
    `Relay: ${input.relay}`,
    `Error: ${input.lastError ?? "-"}`,
    ...(torLog.length > 0 ? ["Tor log:", ...torLog] : []),
  ].join("\n");
  return input.redact ? report.replaceAll(input.redact, "[id]") : report;
}
