/*
 * Keeps one pool of connections over Tor for the whole app, made at first use and dropped when
 * everything is closed. Sending an envelope and asking by HTTP both get Tor going first and then
 * take that same pool. They differ in how they start Tor and in what its absence means: sending
 * throws, a request gives null.
 */
import { currentMailbox, generateMailboxRoot, mailboxAuthProof } from "@/net/mailboxId";
import { NotReachedError } from "@/net/notReached";
import { solvePoW } from "@/net/proofOfWork";
import { isTorAvailable, startTor, type TorHttpAnswer, torHttpRequest } from "@/net/tor";
import { startTorAndWait } from "@/net/torOnTheWay";
import { TorSioSocket } from "@/net/torSocket";
import type { MailboxAck, RelayRef, WireEnvelope } from "@/types/wire";
import { createRelayPool, type RelayPool } from "./foreignRelays/pool";

export { relayBaseUrl } from "@/net/relay";

/** The way to contacts whose relay isn't ours. There we have no account, and leave no name. */

const SWEEP_MS = 60_000;

let open: { pool: RelayPool; sweep: ReturnType<typeof setInterval> } | null = null;

function openPool(): RelayPool {
  if (open) return open.pool;
  const pool = createRelayPool({
    openSocket: (url, handshake) => new TorSioSocket(url, handshake),
    request: torHttpRequest,
    now: Date.now,
    // A new root for each connection, so that two logins don't share a mailbox id.
    throwAwayMailbox: () => currentMailbox(generateMailboxRoot(), Date.now()),
    prove: mailboxAuthProof,
    solve: solvePoW,
  });
  // Idle connections also end without another send: the first sweep after five idle minutes closes
  // them.
  open = { pool, sweep: setInterval(() => pool.closeIdle(Date.now()), SWEEP_MS) };
  return pool;
}

async function poolOverTor(start: () => Promise<unknown>): Promise<RelayPool | null> {
  if (!isTorAvailable()) return null;
  try {
    // A start that fails ends as null, just like a platform without Tor; each caller decides what
    // that means.
    await start();
    return openPool();
  } catch {
    return null;
  }
}

/** Null without an answer. Fails with a `NotReachedError` before anything has left. */
export async function sendViaForeignRelay(
  relay: RelayRef,
  envelope: WireEnvelope,
): Promise<MailboxAck | null> {
  const pool = await poolOverTor(startTor);
  if (!pool) throw new NotReachedError("foreign_relay_unreachable");
  return pool.send(relay.onion, envelope);
}

/** Null when there is no Tor, or no answer. */
export async function foreignRelayHttp(
  relay: RelayRef,
  path: string,
  method = "GET",
  body = "",
  headers: Record<string, string> = {},
): Promise<TorHttpAnswer | null> {
  const pool = await poolOverTor(startTorAndWait);
  return pool ? pool.http(relay.onion, path, method, body, headers) : null;
}

export function closeForeignRelays(): void {
  if (!open) return;
  // Without this the interval would go on holding a pool that nobody uses. The next call of
  // `openPool` makes a new one.
  clearInterval(open.sweep);
  open.pool.closeAll();
  open = null;
}
