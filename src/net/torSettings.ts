import { create } from "zustand";
import { appState } from "@/platform/appState";
import { inTurn } from "@/utils/inTurn";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import {
  AUTO_ORDER,
  bridgeLinesFor,
  type ConnectionMode,
  initialTransport,
  isConnectionMode,
  nextAutoTransport,
  parseBridgeLines,
  ptsNeeded,
  type Transport,
  torrcFor,
} from "./bridges";
import {
  bridgesSupported,
  getBootstrap,
  onTorBootstrapProgress,
  onTorStatus,
  repeatTorBeforeStart,
  setTorConfig,
  startTransports,
  TorNotReadyError,
} from "./tor";

/** How Tor reaches its network: the user's choice, and the search for a way that works. */

export interface TorConnectionSettings {
  mode: ConnectionMode;
  /** Bridge lines of the user's own. */
  custom: string[];
  /** The way that last worked in automatic mode. */
  lastWorking: Transport | null;
  /** In automatic mode, so many starts in a row have got through by a bridge. Older builds don't count. */
  bridgedStarts: number;
}

export interface TorConnection {
  mode: ConnectionMode;
  custom: string[];
  transport: Transport;
  /** Of Tor's bootstrap, 0 to 100. */
  progress: number;
  bridgesAvailable: boolean;
  /** "transport_unavailable:<transport>" after a switch that failed. */
  error: string | null;
}

export type SetTorConnectionResult =
  { ok: true; accepted: number; rejected: number } | { ok: false; error: TorChoiceError };

type TorChoiceError =
  "invalid_mode" | "bridges_unsupported" | "no_valid_bridges" | "transport_unavailable";

const FIRST_HOP_PROGRESS = 15;
const STALL_NO_PROGRESS_MS = 30_000;
const STALL_CONNECTED_NO_PROGRESS_MS = 150_000;
const STALL_TOTAL_MS = 300_000;
const WATCH_INTERVAL_MS = 5000;

const ITEM = "orvel.torConnection";
export const DEFAULT_TOR_SETTINGS: TorConnectionSettings = {
  mode: "auto",
  custom: [],
  lastWorking: null,
  bridgedStarts: 0,
};

export const useTorConnection = create<TorConnection>(() => ({
  mode: "auto",
  custom: [],
  transport: "direct",
  progress: 0,
  bridgesAvailable: bridgesSupported(),
  error: null,
}));

/** Null until the stored choice has been read. */
let settings: TorConnectionSettings | null = null;
let switches = 0;
let isWatching = false;
/** This start has got through, and counts. */
let isStartNoted = false;
const watch = { startedAt: 0, lastProgressAt: 0, progress: 0 };

export function parseStoredSettings(text: string | null | undefined): TorConnectionSettings {
  const stored = parseRecord(text);
  if (!stored) return DEFAULT_TOR_SETTINGS;
  const { mode, custom, lastWorking, bridgedStarts } = stored;
  return {
    mode: isConnectionMode(mode) ? mode : "auto",
    custom: Array.isArray(custom) ? parseBridgeLines(custom.filter(isText).join("\n")).lines : [],
    lastWorking: isConnectionMode(lastWorking) && lastWorking !== "auto" ? lastWorking : null,
    bridgedStarts: isNumber(bridgedStarts) ? bridgedStarts : 0,
  };
}

function take<T extends TorConnectionSettings | null>(next: T): T {
  settings = next;
  const { mode, custom } = next ?? DEFAULT_TOR_SETTINGS;
  useTorConnection.setState({ mode, custom });
  return next;
}

const readSettings = async (): Promise<TorConnectionSettings> =>
  settings ?? take(parseStoredSettings(await ss.get(ITEM)));

/** Fails when they can't be stored. Then those of before hold again. */
async function saveSettings(next: TorConnectionSettings): Promise<void> {
  const before = settings;
  take(next);
  try {
    await ss.set(ITEM, JSON.stringify(next));
  } catch (error) {
    if (settings === next) take(before);
    throw error;
  }
}

export function isBootstrapStalled(state: {
  progress: number;
  startedAt: number;
  lastProgressAt: number;
  now: number;
}): boolean {
  const { progress, startedAt, lastProgressAt, now } = state;
  if (progress >= 100) return false;
  const limitMs =
    progress < FIRST_HOP_PROGRESS ? STALL_NO_PROGRESS_MS : STALL_CONNECTED_NO_PROGRESS_MS;
  return now - lastProgressAt > limitMs || now - startedAt > STALL_TOTAL_MS;
}

async function applyTransport(transport: Transport, custom: readonly string[]): Promise<boolean> {
  if (!bridgesSupported()) return transport === "direct";
  const lines = bridgeLinesFor(transport, custom);
  if (lines.length === 0 && transport !== "direct") return false;
  try {
    const needed = ptsNeeded(lines);
    const ports = needed.length > 0 ? await startTransports(needed) : {};
    const started = Object.entries(ports).filter(([, port]) => port > 0);
    const torrc = torrcFor(
      lines,
      Object.fromEntries(started.map(([name, port]) => [name, `socks5 127.0.0.1:${port}`])),
    );
    if (!torrc) return false;
    await setTorConfig(torrc);
    return true;
  } catch {
    return false;
  }
}

/** One after another, so that the last choice is the one that holds. */
async function switchTo(transport: Transport, custom: readonly string[]): Promise<boolean> {
  switches++;
  try {
    return await inTurn(locks.torTransport, async () => {
      const isApplied = await applyTransport(transport, custom);
      restartWatch();
      const error = isApplied ? null : `transport_unavailable:${transport}`;
      useTorConnection.setState({ transport, error });
      return isApplied;
    });
  } finally {
    switches--;
  }
}

const isBridgeMode = (mode: ConnectionMode): boolean => mode !== "auto" && mode !== "direct";

/** The way that the user wants doesn't work, and no other one may be taken. */
export const isTorBarred = ({ mode, error }: Pick<TorConnection, "mode" | "error">): boolean =>
  error !== null && isBridgeMode(mode);

/** Whoever asked for bridges of a certain kind is never connected in another way. */
async function applySettings(chosen: TorConnectionSettings): Promise<void> {
  const { mode, custom, lastWorking, bridgedStarts } = chosen;
  const canSwitch = isBridgeMode(mode) || bridgesSupported();
  const transport = canSwitch ? initialTransport(mode, lastWorking, bridgedStarts) : "direct";
  if ((await switchTo(transport, custom)) || !isBridgeMode(mode)) return;
  throw new TorNotReadyError(`transport_unavailable:${transport}`);
}

/** What the user's choice makes of the settings before, where it can be made. Changes nothing. */
export function judgeTorChoice(
  before: TorConnectionSettings,
  mode: unknown,
  customText?: string | null,
): { next: TorConnectionSettings | null; result: SetTorConnectionResult } {
  const refuse = (error: TorChoiceError) => ({ next: null, result: { ok: false, error } as const });
  if (!isConnectionMode(mode)) return refuse("invalid_mode");
  if (isBridgeMode(mode) && !bridgesSupported()) return refuse("bridges_unsupported");
  const { lines, rejected } = parseBridgeLines(customText ?? "");
  const custom = typeof customText === "string" ? lines : before.custom;
  if (mode === "custom" && custom.length === 0) return refuse("no_valid_bridges");
  return {
    next: { ...(mode === "auto" ? before : DEFAULT_TOR_SETTINGS), mode, custom },
    result: { ok: true, accepted: custom.length, rejected },
  };
}

/** Fails when the choice can't be stored: the next start would connect in another way. */
export async function setTorConnection(
  mode: unknown,
  customText?: string | null,
): Promise<SetTorConnectionResult> {
  const stored = await readSettings().catch(() => DEFAULT_TOR_SETTINGS);
  const { next, result } = judgeTorChoice(stored, mode, customText);
  if (!next) return result;
  await saveSettings(next);
  await applySettings(next).catch(repeatTorBeforeStart);
  startWatchdog();
  return result;
}

function restartWatch(): void {
  watch.startedAt = Date.now();
  watch.lastProgressAt = watch.startedAt;
}

function noteProgress(progress: number): void {
  if (progress !== watch.progress) {
    watch.progress = progress;
    watch.lastProgressAt = Date.now();
    useTorConnection.setState({ progress });
  }
  const { transport, error } = useTorConnection.getState();
  const isFound = progress >= 100 && !error && switches === 0;
  if (isFound && !isStartNoted && settings?.mode === "auto") {
    isStartNoted = true;
    const bridgedStarts = transport === "direct" ? 0 : settings.bridgedStarts + 1;
    const found = { ...settings, lastWorking: transport, bridgedStarts };
    if (JSON.stringify(found) !== JSON.stringify(settings)) saveSettings(found).catch(() => {});
  }
}

function startWatchdog(): void {
  if (isWatching) return;
  isWatching = true;
  onTorBootstrapProgress(({ progress }) => noteProgress(progress));
  onTorStatus(({ state }) => {
    if (state === "on") noteProgress(100);
  });
  let hadTimers = appState.hasTimers();
  appState.onTimersChange(() => {
    const hasTimers = appState.hasTimers();
    if (hasTimers && !hadTimers) restartWatch(); // nobody has looked at Tor meanwhile
    hadTimers = hasTimers;
  });
  setInterval(() => void leaveStalledTransport(), WATCH_INTERVAL_MS);
}

async function leaveStalledTransport(): Promise<void> {
  if (watch.progress >= 100 || switches > 0) return;
  const bootstrap = await getBootstrap();
  if (bootstrap) noteProgress(bootstrap.progress);
  if (switches > 0 || !isBootstrapStalled({ ...watch, now: Date.now() })) return;
  if (settings?.mode !== "auto" || !bridgesSupported()) return restartWatch();
  const next = nextAutoTransport(useTorConnection.getState().transport) ?? AUTO_ORDER[0];
  if (next) await switchTo(next, settings.custom);
}

/** To run before the first start of Tor, which must not connect in another way than was chosen. */
export async function applyStoredSettings(): Promise<void> {
  startWatchdog();
  const stored = await readSettings().catch(() => {
    throw new TorNotReadyError("settings_unreadable");
  });
  useTorConnection.setState({ bridgesAvailable: bridgesSupported() });
  await applySettings(stored);
}
