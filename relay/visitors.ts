import type { IncomingMessage, OutgoingHttpHeaders } from "node:http";

/**
 * The gateway listens on this computer only, but every page that is open in a browser here can
 * call it, and what it serves belongs to the app's origin.
 */

/** Names that no one else can point to this computer. An address in figures isn't looked up. */
const LOCAL_HOST = /^(localhost|[\d.]+|\[[\da-f:.]+\])(:\d+)?$/i;

export const isForThisComputer = ({ headers }: IncomingMessage): boolean =>
  LOCAL_HOST.test(headers.host ?? "");

/** From the app's own page, or from a program that is no browser. */
export function isFromApp({ headers }: IncomingMessage): boolean {
  const { origin, host, "sec-fetch-site": site = "same-origin" } = headers;
  return site === "same-origin" && (origin === undefined || origin === `http://${host}`);
}

/** What a relay needs to hear, and nothing that tells one browser from another. */
const FOR_RELAYS = /^(connection|upgrade|sec-websocket-.+|content-.+|transfer-encoding)$/;

export const headersForRelay = ({ headers }: IncomingMessage): IncomingMessage["headers"] =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => FOR_RELAYS.test(name)));

/** A relay's answer is data: it can't run as a page of the app, and orders the browser nothing. */
export const headersFromRelay = ({ headers }: IncomingMessage): OutgoingHttpHeaders => ({
  ...(headers["content-length"] && { "content-length": headers["content-length"] }),
  "content-type": "application/octet-stream",
  "content-security-policy": "sandbox",
  "x-content-type-options": "nosniff",
});

/** For the app's files. Whatever a peer may have slipped in, nothing is loaded from elsewhere. */
export const APP_HEADERS: OutgoingHttpHeaders = {
  "content-security-policy": [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    "connect-src 'self' data: blob:",
    "img-src 'self' data: blob:",
    "media-src 'self' data: blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; "),
  "cross-origin-opener-policy": "same-origin",
  "cross-origin-resource-policy": "same-origin",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
};
