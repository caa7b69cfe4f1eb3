/*
 * Relays UDP packets between a client and its peers through a socket opened for that client.
 * Allocations are kept by the client's address and port: a signed allocate opens one, permit and
 * bind add peers to it, and refresh prolongs or ends it. Packets from the client leave through its
 * relay socket, and those from permitted peers come back through the server's socket. An
 * allocation ends by a refresh with lifetime 0, by the sweep, by a socket error or when the server
 * stops.
 */
import { createHash, createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { createSocket, type RemoteInfo, type Socket } from "node:dgram";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { haveEnded, passwordOf } from "./credentials";
import {
  type Address,
  type Attribute,
  build,
  FIELD,
  KIND,
  METHOD,
  numberOf,
  packAddress,
  parse,
  readAddress,
} from "./message";

/** Hands sound and pictures from one phone to another, so that neither learns the other's address. */

const HOST = "127.0.0.1";
const REALM = "local";
/** Without a word for so long, a client is forgotten. Clients renew in time. */
const ALLOCATION_LIFETIME_S = 600;
/**
 * An allocation may outlive its end by about this long, as nothing but the sweep looks at
 * `endsAt`.
 */
const SWEEP_MS = 5_000;

interface Allocation {
  /** Only its maker may change it. */
  username: string;
  relay: Socket;
  ready: Promise<unknown>;
  /**
   * Addresses without ports: a permit for a peer covers whatever port it sends from.
   */
  permitted: Set<string>;
  /** Once a call runs, its packets name a channel, with 4 bytes of head in place of 36. */
  channels: Map<number, Address>;
  /** The same, by peer. */
  peers: Map<string, number>;
  endsAt: number;
}

export interface TurnServer {
  urls: string[];
  stop(): void;
}

const nameOf = ({ address, port }: Address): string => `${address}:${port}`;

export async function startTurn(
  secret: string,
  lifetimeS = ALLOCATION_LIFETIME_S,
): Promise<TurnServer> {
  const server = createSocket("udp4");
  const allocations = new Map<string, Allocation>();
  const nonce = Buffer.from(randomBytes(12).toString("hex"));
  // May be called for a client that is already gone, and then does nothing. The sweep, a socket
  // error, a refresh and stop all come through here, so a relay socket isn't closed twice.
  const end = (client: string) => {
    allocations.get(client)?.relay.close();
    allocations.delete(client);
  };
  const sweep = setInterval(() => {
    for (const [client, { endsAt }] of allocations) if (endsAt < Date.now()) end(client);
  }, SWEEP_MS).unref();

  // The caller must store the result and set `endsAt` before it waits; with the 0 from here, the
  // next sweep would end the allocation. `ready` is made in the same turn as the bind, so that the
  // "listening" event can't slip by.
  function allocate(from: RemoteInfo, username: string): Allocation {
    const relay = createSocket("udp4");
    relay.bind(0, HOST);
    const allocation: Allocation = {
      username,
      relay,
      ready: once(relay, "listening"),
      permitted: new Set(),
      channels: new Map(),
      peers: new Map(),
      endsAt: 0,
    };
    // Without a listener, an "error" event would be thrown and could end the process.
    relay.on("error", () => end(nameOf(from)));
    relay.on("message", (data, peer) => {
      if (!allocation.permitted.has(peer.address)) return;
      const channel = allocation.peers.get(nameOf(peer));
      // With a channel, 160 bytes of sound become 164; without one, the head, the peer and the
      // data's own head make them 196.
      const packet = channel
        ? Buffer.concat([numberOf(channel, 2), numberOf(data.length, 2), data])
        : build(METHOD.data | KIND.indication, randomBytes(12), [
            [FIELD.peer, packAddress(peer)],
            [FIELD.data, data],
          ]);
      server.send(packet, from.port, from.address);
    });
    return allocation;
  }

  async function answer(message: Buffer, from: RemoteInfo): Promise<void> {
    const client = nameOf(from);
    const known = allocations.get(client);
    // The first two bits tell the two forms apart: channel numbers from 0x4000 to 0x7fff begin
    // with 01, TURN's messages with 00.
    if ((message[0] ?? 0) >> 6 === 1) {
      const to = known?.channels.get(message.readUInt16BE(0));
      const data = message.subarray(4, 4 + message.readUInt16BE(2));
      if (to) known?.relay.send(data, to.port, to.address);
      return;
    }
    const parsed = parse(message);
    if (!parsed) return;
    const { method, kind, id, fields } = parsed;
    const peer = readAddress(fields.get(FIELD.peer));
    // Indications get no answer, so one without data, a peer or a permit is dropped in silence.
    if (kind === KIND.indication) {
      const data = fields.get(FIELD.data);
      if (method === METHOD.send && data && peer && known?.permitted.has(peer.address)) {
        known.relay.send(data, peer.port, peer.address);
      }
      return;
    }
    if (kind !== KIND.request) return;
    const reply = (type: number, attributes: readonly Attribute[], key?: Buffer) =>
      server.send(build(method | type, id, attributes, key), from.port, from.address);
    const refuse = (code: number, key?: Buffer) => {
      const error = Buffer.from([0, 0, Math.floor(code / 100), code % 100]);
      const realm = Buffer.from(REALM);
      reply(
        KIND.failure,
        [
          [FIELD.error, error],
          [FIELD.realm, realm],
          [FIELD.nonce, nonce],
        ],
        key,
      );
    };
    // Comes before the signature check: anyone may ask under which address the server sees them.
    if (method === METHOD.binding) return reply(KIND.success, [[FIELD.mapped, packAddress(from)]]);
    const signer = signerOf(message, parsed, secret);
    if (!signer) return refuse(401); // a client's first request is unsigned, and learns the realm here
    const { username, key } = signer;
    // An allocation belongs to the username that opened it, even when another valid one signs from
    // the same port.
    if (known && known.username !== username) {
      return refuse(method === METHOD.allocate ? 437 : 441, key);
    }
    // A call may last longer than the credentials that it began with.
    if (!known && haveEnded(username)) return refuse(401);

    if (method === METHOD.allocate) {
      // A repeated allocate keeps the relay socket and its port, and merely moves the end.
      const allocation = known ?? allocate(from, username);
      allocations.set(client, allocation); // before any wait: clients repeat themselves
      allocation.endsAt = Date.now() + lifetimeS * 1000;
      // A socket has no port to tell before it listens.
      if (!known) await allocation.ready;
      const { port } = allocation.relay.address();
      const relayed = packAddress({ address: HOST, port });
      const lifetime = numberOf(lifetimeS, 4);
      const mapped = packAddress(from);
      return reply(
        KIND.success,
        [
          [FIELD.relayed, relayed],
          [FIELD.mapped, mapped],
          [FIELD.lifetime, lifetime],
        ],
        key,
      );
    }
    if (!known) return refuse(437, key);
    if (method === METHOD.refresh) {
      // Nothing but 0 has a meaning here. Another wish, or none, gets the server's own lifetime,
      // and the answer says which.
      const isLeaving = fields.get(FIELD.lifetime)?.readUInt32BE(0) === 0;
      if (isLeaving) end(client);
      else known.endsAt = Date.now() + lifetimeS * 1000;
      return reply(KIND.success, [[FIELD.lifetime, numberOf(isLeaving ? 0 : lifetimeS, 4)]], key);
    }
    if (!peer || (method !== METHOD.permit && method !== METHOD.bind)) return refuse(400, key);
    // A bind permits the peer as well, so a client needs no permit before it. Permits last as long
    // as the allocation.
    known.permitted.add(peer.address);
    if (method === METHOD.bind) {
      const channel = fields.get(FIELD.channel)?.readUInt16BE(0);
      if (!channel) return refuse(400, key);
      // One map serves each direction: the channel finds the peer for the client's packets, and
      // the peer's address with its port finds the channel for the way back. Both have to be set,
      // or one direction falls silent or goes without a channel.
      known.channels.set(channel, peer);
      known.peers.set(nameOf(peer), channel);
    }
    reply(KIND.success, [], key);
  }

  server.on("message", (message, from) => {
    answer(message, from).catch(() => {}); // broken packets must not end the server
  });
  server.bind(0, HOST);
  // The system picks the port, so it is known only from here on.
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  let isStopped = false;
  return {
    urls: [`turn:${HOST}:${port}`],
    stop() {
      clearInterval(sweep);
      for (const client of [...allocations.keys()]) end(client);
      // Closing a closed socket throws; the flag lets stop be called twice.
      if (!isStopped) server.close();
      isStopped = true;
    },
  };
}

/** Of a request that is signed with credentials of ours, also with old ones. */
function signerOf(
  message: Buffer,
  { fields, signedBytes }: NonNullable<ReturnType<typeof parse>>,
  secret: string,
): { username: string; key: Buffer } | null {
  // The password is computed from the name and the secret, so no list of users is needed. Whether
  // the credentials have ended is left to the caller, which accepts old ones for a running call.
  const username = fields.get(FIELD.username)?.toString();
  const signature = fields.get(FIELD.integrity);
  // timingSafeEqual throws on unequal lengths, so the length is checked before.
  if (!username || signature?.length !== 20 || signedBytes === null) return null;
  const password = passwordOf(secret, username);
  const key = createHash("md5").update(`${username}:${REALM}:${password}`).digest();
  // A copy, because the next step overwrites the length, and `message` must stay as it came.
  const signed = Buffer.from(message.subarray(0, signedBytes));
  // The length leaves out 20 bytes of head and counts 24 of signature, hence 4 more: 100 signed
  // bytes give 104, as in build.
  signed.writeUInt16BE(signed.length + 4, 2); // as if the message ended with its signature
  const right = createHmac("sha1", key).update(signed).digest();
  return timingSafeEqual(right, signature) ? { username, key } : null;
}
