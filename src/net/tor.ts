import { files } from "@/platform/files";
import { interruptible } from "@/platform/time/interruption";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { giveUpAfter, lookAtClock } from "@/platform/time/timers";
import { tor } from "@/platform/tor";
import type { OrvelTorModule, TorStatus } from "@/platform/tor/types";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { messageOf } from "@/utils/messageOf";
import { noteError, noteTor } from "./diagnostics";

export interface TorHttpAnswer {
  status: number;
  body: string;
}

const START_LIMIT_MS = 90_000;
const CONFIG_LIMIT_MS = 30_000;
const REQUEST_LIMIT_MS = 25_000;
const DOWNLOAD_LIMIT_MS = 90_000;
const UPLOAD_LIMIT_MS = 150_000;
/** Of a large file: so much leaves even where Tor is slow. Nothing tells how far an upload is. */
const UPLOADED_BYTES_PER_MS = 50;
/** Of a file that is being written. */
const WATCH_INTERVAL_MS = 300;
/** A large download goes on as long as so much comes within its limit. */
const PROGRESS_BYTES = 1 << 20;

const OFF: TorStatus = { state: "off", socksPort: 0 };
const BRIDGES_UNSUPPORTED = "[tor] bridges unsupported by this build";

/** Tor must not start now, since it would connect in another way than the user chose. */
export class TorNotReadyError extends Error {
  constructor(reason: string) {
    super(`[tor] E_TOR_NOT_READY: ${reason}`);
    this.name = "TorNotReadyError";
  }
}

let beforeStart: (() => Promise<void>) | null = null;
let beforeStartRun: Promise<void> | null = null;
let lastConfig: string[] = [];
let streams = 0;

export const isTorAvailable = (): boolean => tor.module() !== null;

/**
 * `hook` runs once, before the first start of Tor. A `TorNotReadyError` from it makes that start
 * fail, and the next start runs it again; its other failures are ignored.
 */
export function registerTorBeforeStart(hook: () => Promise<void>): void {
  beforeStart = hook;
}

/** The next start runs the hook again: for a new choice that couldn't be applied at once. */
export function repeatTorBeforeStart(): void {
  beforeStartRun = null;
}

/** The one run that every start waits for. */
async function prepareStart(): Promise<void> {
  if (!beforeStartRun && beforeStart) {
    const run = beforeStart().catch((error: unknown) => {
      if (!(error instanceof TorNotReadyError)) return;
      if (beforeStartRun === run) beforeStartRun = null;
      throw error;
    });
    beforeStartRun = run;
  }
  await beforeStartRun;
}

/** Called before every request and every dial of a lane; a failure means no Tor for now. */
export async function startTor(): Promise<TorStatus> {
  const module = tor.module();
  if (!module) throw new Error("[tor] native module unavailable in this build");
  try {
    await prepareStart();
    const status = await interruptible(() =>
      withTimeLimit(START_LIMIT_MS, "[tor] bootstrap timed out", () => module.start()),
    );
    noteTor(status.state === "on" ? "ready" : "starting");
    return status;
  } catch (error) {
    noteTor("failed");
    noteError("tor", error);
    throw error;
  }
}

export async function torStatus(): Promise<TorStatus> {
  try {
    return (await tor.module()?.getStatus()) ?? OFF;
  } catch {
    return OFF;
  }
}

export const onTorStatus = (listener: (status: TorStatus) => void): (() => void) =>
  tor.onEvent("OrvelTorStatus", listener);

export const onTorBootstrapProgress = (
  listener: (event: { progress: number }) => void,
): (() => void) => tor.onEvent("OrvelTorBootstrapProgress", listener);

export function bridgesSupported(): boolean {
  const module = tor.module();
  return Boolean(module?.startTransports && module.setTorConfig);
}

/** Gives the local port of each transport that started. */
export async function startTransports(names: readonly string[]): Promise<Record<string, number>> {
  const module = tor.module();
  if (!module?.startTransports || !module.setTorConfig) throw new Error(BRIDGES_UNSUPPORTED);
  const started = module.startTransports(JSON.stringify(names));
  return withTimeLimit(CONFIG_LIMIT_MS, "[tor] startTransports timed out", () => started);
}

export async function setTorConfig(lines: readonly string[]): Promise<void> {
  const module = tor.module();
  if (!module?.startTransports || !module.setTorConfig) throw new Error(BRIDGES_UNSUPPORTED);
  const done = module.setTorConfig(JSON.stringify(lines));
  await withTimeLimit(CONFIG_LIMIT_MS, "[tor] setTorConfig timed out", () => done);
  lastConfig = [...lines];
}

/** Makes a running Tor build its connections anew. Never fails. */
export async function resetTorNetwork(): Promise<void> {
  const module = tor.module();
  if (!module?.setTorConfig || (await torStatus()).state !== "on") return;
  try {
    const done = module.setTorConfig(JSON.stringify(lastConfig));
    await withTimeLimit(CONFIG_LIMIT_MS, "[tor] network reset timed out", () => done);
  } catch {} // the caller goes on dialling in any case
}

export async function getBootstrap(): Promise<{ progress: number } | null> {
  try {
    return (await tor.module()?.getBootstrap?.()) ?? null;
  } catch {
    return null;
  }
}

export async function getTorLog(): Promise<string[]> {
  try {
    const lines = await tor.module()?.getTorLog?.();
    return Array.isArray(lines) ? lines.filter(isText) : [];
  } catch {
    return [];
  }
}

/** Null when no answer came. Like the two below, it needs a Tor that was started before. */
export async function torHttpRequest(
  url: string,
  method: string,
  body = "",
  headers: Record<string, string> = {},
  limitMs = REQUEST_LIMIT_MS,
): Promise<TorHttpAnswer | null> {
  return answerOf(limitMs, (module) =>
    module.httpRequest(url, method, JSON.stringify(headers), body),
  );
}

/**
 * The status, once the body stands in the file; null when no answer came, or one of more than
 * `maxBytes`. One that comes when nobody waits for it any more leaves no file. With `maxBytes` the limit
 * begins anew while much comes: files of that size take minutes.
 */
export async function torHttpDownload(
  url: string,
  toFile: string,
  headers: Record<string, string> = {},
  limitMs = DOWNLOAD_LIMIT_MS,
  maxBytes?: number,
): Promise<number | null> {
  let isWanted = true;
  const size = maxBytes === undefined ? null : watchSize(toFile, maxBytes, limitMs);
  const answer = await answerOf(size ? null : limitMs, (module) => {
    const download = async () => {
      await files.makeDirectory(toFile.slice(0, toFile.lastIndexOf("/"))); // the module makes none
      const done = await module.httpDownload(url, toFile, JSON.stringify(headers));
      if (!isWanted) await files.remove(toFile);
      await size?.check();
      return done;
    };
    return size ? Promise.race([download(), size.isInVain]) : download();
  });
  isWanted = false;
  size?.stop();
  return answer?.status ?? null;
}

/** The module can't be told to stop, but it writes what has come: nobody has to wait for the rest. */
function watchSize(file: string, maxBytes: number, limitMs: number) {
  let timer: ReturnType<typeof setInterval> | undefined;
  let callOff = () => {};
  let giveUp = () => {};
  let counted = 0;
  const wait = () => {
    callOff();
    callOff = giveUpAfter(limitMs, giveUp);
  };
  const check = async () => {
    const { size } = await files.info(file);
    if (size > maxBytes) throw new Error("answer too long");
    if (size < counted + PROGRESS_BYTES) return;
    counted = size;
    if (timer) wait();
  };
  const isInVain = new Promise<never>((_, reject) => {
    giveUp = () => reject(new Error("[tor] no answer"));
    timer = setInterval(() => void check().catch(reject), WATCH_INTERVAL_MS);
    wait();
  });
  const stop = () => {
    clearInterval(timer);
    timer = undefined;
    callOff();
  };
  return { check, isInVain, stop };
}

export async function torHttpUpload(
  url: string,
  fromFile: string,
  headers: Record<string, string> = {},
): Promise<TorHttpAnswer | null> {
  const { size } = await files.info(fromFile);
  const limitMs = Math.max(UPLOAD_LIMIT_MS, size / UPLOADED_BYTES_PER_MS);
  return answerOf(limitMs, (module) => module.httpUpload(url, fromFile, JSON.stringify(headers)));
}

/** Without a limit the call has one of its own. */
async function answerOf(
  limitMs: number | null,
  call: (module: OrvelTorModule) => Promise<string>,
): Promise<TorHttpAnswer | null> {
  const module = tor.module();
  if (!module) return null;
  try {
    const answer = await interruptible(() =>
      limitMs === null
        ? call(module)
        : withTimeLimit(limitMs, "[tor] no answer", () => call(module)),
    );
    const { status, body } = parseRecord(answer) ?? {};
    return isNumber(status) ? { status, body: isText(body) ? body : "" } : null;
  } catch {
    return null;
  }
}

// In the background, what comes over Tor is what wakes the app.
tor.onEvent("OrvelTorHttp", lookAtClock);
tor.onEvent("OrvelTorSio", lookAtClock);

/**
 * Follows a stream of lines. `onEnd` gets the error's text, or "closed"; the stream's owner still
 * calls the returned function, which ends the subscription.
 */
export function subscribeNtfyOverTor(
  url: string,
  onLine: (line: string) => void,
  onEnd: (reason: string) => void,
): () => void {
  const module = tor.module();
  if (!module) return () => {};
  const id = `ntfy-${++streams}`;
  const stopListening = tor.onEvent("OrvelTorHttp", (event) => {
    if (event.id !== id) return;
    if (event.event === "line") onLine(event.line);
    else onEnd(event.event === "error" ? event.line : "closed");
  });
  module.httpSubscribe(id, url).catch((error: unknown) => onEnd(messageOf(error)));
  return () => {
    stopListening();
    module.httpUnsubscribe(id).catch(() => {});
  };
}
