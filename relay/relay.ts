import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import sodium from "libsodium-wrappers-sumo";
import { Server, type Socket } from "socket.io";
import { remember } from "./backup";
import { type Blob, blobRoutes } from "./blobs";
import { Channels } from "./channels";
import { type AppVersions, ControlLanes } from "./controlLane";
import { gifRoutes } from "./gifs";
import { createRouter, type Route } from "./http";
import { Identities, type IdentityRecord } from "./identities";
import { fieldsOf, Refusal } from "./input";
import { refuse } from "./lane";
import { linkPreviewRoutes } from "./linkPreviews";
import { Mailboxes } from "./mailboxes";
import { openMailboxLane } from "./mailboxLane";
import { notificationRoutes } from "./notifications";
import { PreKeys } from "./prekeys";
import { ProofOfWork } from "./proofOfWork";
import type { PushService } from "./pushService";
import { checkSignedRequest } from "./signatures";
import { type LogEntry, type Spoilt, TestControls } from "./testControls";
import { turnCredentials } from "./turn/credentials";
import { startTurn } from "./turn/server";

/** Nothing that a test delays takes longer. */
const LONG_JUMP_MS = 60_000;
/** A padded message of 4 MiB, in base64 three times: as payload, as what is signed, as the box. */
const MAX_EVENT_BYTES = 10 << 20;

export interface RelayOptions {
  onion: string;
  name?: string;
  /** Leading zero bits of the work for an identity or a blob. */
  workBits?: number;
  /** The same for the first envelope that a lane puts into mailboxes; by default none is asked. */
  mailWorkBits?: number;
  app?: AppVersions;
  /** How often clients hear that the connection lives, and for how long they do without. */
  pingIntervalMs?: number;
  pingTimeoutMs?: number;
  /** How long credentials for calls last, and what a phone gets with them unless it renews that. */
  turnLifetimesS?: { credentials: number; allocation: number };
  /** The only one that it wakes phones through. */
  pushService?: PushService;
  /** Drops an envelope with an id that it still keeps for the same recipient, and answers as if it had taken it. */
  takesIdsOnce?: boolean;
  /** How many posts of a channel one answer holds at most. */
  channelPagePosts?: number;
  /** Remembers every request, for tests. */
  keepLog?: boolean;
}

export interface Relay {
  readonly onion: string;
  /** 0 while it can't be reached: somebody else may have its port by then. */
  readonly port: number;
  /** What clients sent, oldest first. */
  readonly log: readonly LogEntry[];
  /** Whether it has ever taken an envelope of that id, or said so. */
  hasTaken(id: string): boolean;
  /** Taken, but neither fetched nor kept. Without an id: whether that is so of any. */
  hasLost(id?: string): boolean;
  /** Whether somebody has yet to fetch an envelope. Without an id: any. */
  hasMail(id?: string): boolean;
  /** Whether one of that id has come to it with its recipient's name. */
  hasSeenByName(id: string): boolean;
  /** Whether any has come for somebody since then. */
  hasNamed(orvelId: string, since: number): boolean;
  /** Spoils the next request or event of that name, as it stands in the log. */
  spoil(name: string, how: Spoilt): void;
  /** Tells others a wrong record of an identity. */
  lieAbout(orvelId: string, lie: Partial<IdentityRecord>): void;
  deliverTwice(): void;
  /** Moves the relay's time ahead. */
  jump(ms: number): void;
  /** Sends any event to all connections of an identity. */
  push(orvelId: string, event: string, payload: unknown): void;
  /** Gives what puts all but files back to its present state, as a crash or a backup does. */
  remember(): () => void;
  /** Cuts every connection; the relay goes on. */
  dropConnections(): void;
  /** Can't be reached from then on, but keeps all it knows. */
  stop(): Promise<void>;
  restart(): Promise<void>;
}

export async function startRelay(options: RelayOptions): Promise<Relay> {
  const { onion, name = "Corvane relay", workBits = 16, mailWorkBits, keepLog = true } = options;
  const { takesIdsOnce = false, channelPagePosts } = options;
  const { pingIntervalMs: pingInterval, pingTimeoutMs: pingTimeout, turnLifetimesS } = options;
  const app = options.app ?? { latestVersion: "0.0.0", minVersion: "0.0.0" };
  await sodium.ready;

  let aheadMs = 0;
  const now = () => Date.now() + aheadMs;
  const controls = new TestControls(keepLog, now);
  const identities = new Identities(new ProofOfWork(workBits, now), now, (orvelId) => {
    prekeys.forget(orvelId);
    lanes.forget(orvelId);
  });
  const prekeys = new PreKeys(identities, now, (orvelId) => lanes.published(orvelId));
  const blobs = new Map<string, Blob>();
  const push = (orvelId: string, event: string, payload: unknown) =>
    lanes.push(orvelId, event, payload);
  const channels = new Channels((id) => blobs.get(id)?.octets, push, now, channelPagePosts);
  const lanes = new ControlLanes(identities, prekeys, channels, controls, now, app, takesIdsOnce);
  const mailboxes = new Mailboxes(
    now,
    (endpoint) => options.pushService?.push(endpoint),
    takesIdsOnce,
  );
  const mailWork = mailWorkBits ? new ProofOfWork(mailWorkBits, now) : null;

  const infoRoutes: Route[] = [
    {
      name: "GET /relay/info",
      handle: () => ({
        status: 200,
        body: { features: ["mailbox", "prekeys"], name, version: "1.0.0" },
      }),
    },
    { name: "GET /health", handle: () => ({ status: 200, body: { ok: true } }) },
    {
      name: "GET /turn/credentials",
      handle: ({ query }) => {
        const orvelId = query.get("orvelId") ?? "";
        const { signingPublicKey } = identities.require(orvelId);
        const fields = { sig: query.get("sig"), ts: Number(query.get("ts")) };
        checkSignedRequest(fields, orvelId, "turn", signingPublicKey, now());
        const { turn, turnSecret } = server;
        const credentials = turnCredentials(turnSecret, orvelId, turnLifetimesS?.credentials);
        return { status: 200, body: { ...credentials, urls: turn.urls } };
      },
    },
  ];
  const router = createRouter(
    [
      ...infoRoutes,
      ...identities.routes,
      ...prekeys.routes,
      ...mailboxes.routes,
      ...blobRoutes(blobs, new ProofOfWork(workBits, now), now),
      ...channels.routes,
      ...notificationRoutes(mailboxes),
      ...linkPreviewRoutes(onion),
      ...gifRoutes(onion),
    ],
    controls,
  );

  function openLane(socket: Socket): void {
    try {
      const handshake = fieldsOf(socket.handshake.auth);
      if (handshake.desktopPubKey !== undefined) lanes.devices.wait(socket, handshake);
      else if (handshake.mailboxId === undefined) lanes.open(socket, handshake);
      else openMailboxLane(socket, handshake, { mailboxes, work: mailWork, controls, now });
    } catch (error) {
      refuse(socket, error instanceof Refusal ? error.code : "malformed", "auth");
      socket.disconnect();
    }
  }

  async function listen() {
    const turnSecret = randomBytes(32).toString("hex");
    const turn = await startTurn(turnSecret, turnLifetimesS?.allocation); // before anybody asks for it
    const http = createServer({ requestTimeout: 0 }, (request, response) => {
      void router(request, response);
    });
    const io = new Server(http, {
      serveClient: false,
      maxHttpBufferSize: MAX_EVENT_BYTES,
      ...(pingInterval && { pingInterval }),
      ...(pingTimeout && { pingTimeout }),
    });
    io.on("connection", openLane);
    http.listen(0, "127.0.0.1");
    await once(http, "listening");
    return { http, io, turn, turnSecret, port: (http.address() as AddressInfo).port };
  }

  let server = await listen();
  const dropConnections = () => {
    server.io.disconnectSockets(true);
    server.http.closeAllConnections();
  };

  const keeps = (id: string) => lanes.keeps(id) || mailboxes.keeps(id);

  return {
    onion,
    get port() {
      return server.port;
    },
    log: controls.log,
    hasTaken: (id) => controls.taken.has(id),
    hasLost: (id) =>
      [...controls.taken].some(
        (one) =>
          (id === undefined || one === id) &&
          !controls.acknowledged.has(one) &&
          !keeps(String(one)),
      ),
    hasMail: (id) =>
      id === undefined ? [...controls.taken].some((one) => keeps(String(one))) : keeps(id),
    hasSeenByName: (id) => controls.named.has(id),
    hasNamed: (orvelId, since) => (controls.lastNamedAt.get(orvelId) ?? 0) >= since,
    spoil: (event, how) => controls.spoil(event, how),
    lieAbout: (orvelId, lie) => identities.lieAbout(orvelId, lie),
    deliverTwice: () => controls.deliverTwice(),
    jump(ms) {
      if (ms >= LONG_JUMP_MS) controls.endDelays();
      aheadMs += ms;
    },
    push,
    remember() {
      const parts = [identities, prekeys, lanes, mailboxes, channels];
      const putBack = remember(parts.flatMap(({ stored }): Map<string, unknown>[] => stored));
      return () => {
        putBack();
        dropConnections();
      };
    },
    dropConnections,
    async stop() {
      server.port = 0;
      server.turn.stop();
      const closed = server.io.close();
      dropConnections();
      await closed;
    },
    async restart() {
      server = await listen();
    },
  };
}
