/*
 * Carries the Tor module's HTTP calls to the gateway, at the addresses that `routeOf` forms from
 * onion URLs. Single calls and streams share the inner `request`, which applies the troubles set
 * for tests and turns an unreachable host into an error. Bodies are then read whole under a size
 * limit, while a stream's lines go out as events under its id. Open streams are kept by id so that
 * they can be aborted.
 */
import { messageOf } from "@/utils/messageOf";
import { files } from "../files";
import type { TorEmitter } from "./events";
import { routeOf } from "./network";
import { delayed, isAnswerLost } from "./troubles";

/** More than any honest relay has to say at once. */
const MAX_ANSWER_BYTES = 128 << 20;
const MAX_LINE_LENGTH = 64 << 10;

/** Fails for an answer that doesn't end. */
async function bodyOf({ body }: Response): Promise<Blob> {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  const reader = body?.getReader();
  for (let length = 0; reader; ) {
    const { done, value } = await reader.read();
    if (done) break;
    length += value.length;
    // Checked at each chunk, before it is kept, so memory stays bounded however long the answer
    // is. Cancelling tells the sender's side that nobody reads on.
    if (length > MAX_ANSWER_BYTES) {
      await reader.cancel();
      throw new Error("answer too long");
    }
    parts.push(value);
  }
  return new Blob(parts);
}

/** The module's requests and line streams. */
export function createHttp(
  { emit }: TorEmitter,
  gateway: () => string,
  log: (line: string) => void,
) {
  const streams = new Map<string, AbortController>();

  async function request(url: string, options: RequestInit): Promise<Response> {
    await delayed();
    const response = await fetch(routeOf(gateway(), url).url, {
      ...options,
      cache: "no-store",
      credentials: "omit",
      redirect: "error", // it could lead past the gateway
    });
    // By now the request has been answered, so it may have taken effect although the caller sees a
    // failure.
    if (isAnswerLost()) throw new Error("connection closed");
    log(`${options.method ?? "GET"}: ${response.status}`);
    // The gateway's own answer for a relay that can't be reached.
    if (response.status === 502) throw new Error("host unreachable");
    return response;
  }

  async function follow(id: string, url: string, signal: AbortSignal): Promise<void> {
    const { body, status } = await request(url, { signal });
    if (status !== 200 || !body) throw new Error(`HTTP ${status}`);
    const reader = body.getReader();
    const decoder = new TextDecoder();
    let rest = "";
    for (;;) {
      const { done, value } = await reader.read();
      // While more is to come, the decoder holds back a character whose bytes are split between
      // two chunks.
      rest += decoder.decode(value, { stream: !done });
      const lines = rest.split("\n");
      // The last piece may be half a line and waits for the next chunk: "ab\ncd" emits "ab" and
      // keeps "cd". At the end it stays in `lines`, so a last line without a break goes out too.
      rest = done ? "" : (lines.pop() ?? "");
      if (rest.length > MAX_LINE_LENGTH) throw new Error("line too long");
      for (const line of lines) if (line) emit("OrvelTorHttp", { id, event: "line", line });
      if (done) return;
    }
  }

  return {
    async request(url: string, method: string, headersJson: string, body: string): Promise<string> {
      const headers = JSON.parse(headersJson);
      // An empty text becomes no body at all, because `fetch` refuses a GET with any body, even an
      // empty one.
      const response = await request(url, { method, headers, body: body || undefined });
      return JSON.stringify({
        status: response.status,
        body: await (await bodyOf(response)).text(),
      });
    },

    async download(url: string, toFile: string, headersJson: string): Promise<string> {
      const response = await request(url, { headers: JSON.parse(headersJson) });
      const folder = toFile.slice(0, toFile.lastIndexOf("/"));
      if (!(await files.info(folder)).exists) throw new Error("no such folder");
      await files.writeBytes(toFile, new Uint8Array(await (await bodyOf(response)).arrayBuffer()));
      return JSON.stringify({ status: response.status });
    },

    async upload(url: string, fromFile: string, headersJson: string): Promise<string> {
      const body = (await files.readBytes(fromFile)) as Uint8Array<ArrayBuffer>;
      const headers = JSON.parse(headersJson);
      const response = await request(url, { method: "POST", headers, body });
      return JSON.stringify({
        status: response.status,
        body: await (await bodyOf(response)).text(),
      });
    },

    subscribe(id: string, url: string): void {
      const abort = new AbortController();
      streams.set(id, abort);
      follow(id, url, abort.signal)
        .then(() => emit("OrvelTorHttp", { id, event: "close", line: "" }))
        .catch((error: unknown) => {
          // `unsubscribe` makes the pending read fail, and that failure is no news to the app.
          if (!abort.signal.aborted)
            emit("OrvelTorHttp", { id, event: "error", line: messageOf(error) });
        })
        .finally(() => streams.delete(id));
    },

    unsubscribe(id: string): void {
      streams.get(id)?.abort();
    },
  };
}
