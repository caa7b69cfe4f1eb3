import { MAILBOX_ENABLED } from "@/config";
import type { Identity } from "@/crypto/identity";
import type { PreKeyRelay } from "@/crypto/prekeys";
import { noteError, noteRelay } from "@/net/diagnostics";
import { closeForeignRelays } from "@/net/foreignRelays";
import {
  startMailboxPushSubscription,
  stopMailboxPushSubscription,
} from "@/net/notificationStream";
import { onTorGettingOn } from "@/net/torOnTheWay";
import { appState } from "@/platform/appState";
import { namedTimers } from "@/platform/time/namedTimers";
import { attachCallHandlers, startCallWakeService, stopCallWakeService } from "@/runtime/services";
import { useConnection } from "@/store/connection";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { isRelayPaused } from "@/store/relayPause";
import { isDuress } from "@/store/shownData";
import { answerChallenge } from "./connection/challenge";
import { followLogin, forgetLogin } from "./connection/login";
import { openRelaySocket } from "./connection/openRelaySocket";
import {
  expectLogin,
  reconnectLater,
  redial,
  stopExpectingLogin,
  stopReconnecting,
} from "./connection/reconnect";
import { listenToRelay } from "./connection/relayEvents";
import { groupAvatarSentTo } from "./groups/send";
import { connectMailboxSocket, disconnectMailboxSocket, isMailboxAuthed } from "./mailboxSocket";
import { cancelOutboxScheduler, flushOutbox } from "./outbox";
import { drainMailboxNow, handleIncomingV2 } from "./receiving/intake";
import {
  getSocket,
  type RelaySocket,
  requestRelay,
  setLoggedIn,
  setRelaySocket,
} from "./relaySocket";
import { avatarSentTo } from "./send";

export { useConnection } from "@/store/connection";
export { getSocket, isConnected } from "./relaySocket";

/** The engine's connection to the home relay of the active profile. */

const FETCH_DELAY_MS = 5_000;
/** Tor may be on its way for so long without a word, and without a network it never says that it isn't. */
const FIRST_CONNECT_LIMIT_MS = 30_000;

const timers = namedTimers<"fetch" | "first connect">();

const limitFirstConnect = (): void =>
  timers.setLimit("first connect", FIRST_CONNECT_LIMIT_MS, () =>
    useConnection.getState().setOnline(false),
  );
onTorGettingOn(() => {
  if (timers.isSet("first connect")) limitFirstConnect();
});

interface Connection {
  socket: RelaySocket;
  identity: Identity;
  overTor: boolean;
  /** From the relay's "connect" until the connection is known to be lost. */
  isUp: boolean;
}

let current: Connection | null = null;

/**
 * Opens the connection for the identity, or revives what is down of it. Never waits for the
 * network; fails when the relay can't be reached from this phone at all.
 */
export function connect(identity: Identity): RelaySocket {
  if (isDuress() || isRelayPaused()) throw new Error("offline");
  armForegroundReconnect();
  if (current?.identity.orvelId === identity.orvelId) {
    if (!current.socket.connected) current.socket.connect();
  } else {
    disconnect();
    current = open(identity);
  }
  if (usePreferences.getState().callWakeService) startCallWakeService();
  else stopCallWakeService();
  connectMailboxForIdentity(identity);
  return current.socket;
}

/** Without Tor the app goes on offline, and what is to be sent waits. */
export function connectIfPossible(identity: Identity): void {
  try {
    connect(identity);
  } catch {}
}

function open(identity: Identity): Connection {
  const auth = { orvelId: identity.orvelId, platform: "mobile", ackDelivery: true };
  const connection = { ...dial(auth), identity, isUp: false };
  setRelaySocket(connection.socket);
  followConnection(connection);
  listenToRelay(connection.socket, identity);
  attachCallHandlers();
  return connection;
}

function dial(auth: Record<string, unknown>): ReturnType<typeof openRelaySocket> {
  try {
    return openRelaySocket(auth);
  } catch (error) {
    useConnection.getState().setOnline(false);
    throw error;
  }
}

function followConnection(connection: Connection): void {
  const { socket, identity, overTor } = connection;
  const { setOnline } = useConnection.getState();
  limitFirstConnect();

  const lose = () => {
    timers.clear("first connect");
    setOnline(false);
    connection.isUp = false;
    setLoggedIn(false);
    stopExpectingLogin();
    noteRelay("down");
    if (overTor) reconnectLater(socket, () => connection.isUp);
  };
  socket.on("connect", () => {
    connection.isUp = true;
    timers.clear("first connect");
    setLoggedIn(false);
    stopReconnecting();
    setOnline(true);
    noteRelay("connected");
    expectLogin(socket);
  });
  socket.on("disconnect", lose);
  socket.on("connect_error", (error) => {
    noteError("relay", error);
    lose();
  });
  socket.on("auth:challenge", (challenge) => {
    setLoggedIn(false);
    expectLogin(socket);
    try {
      socket.emit("auth:response", answerChallenge(challenge, identity));
    } catch {
      socket.disconnect(); // until the login is tried again
      noteRelay("down");
    }
  });
  socket.on("auth:ok", (greeting) => {
    setLoggedIn(true);
    setOnline(true); // a registration that failed before has said otherwise
    stopExpectingLogin();
    noteRelay("authenticated");
    followLogin(socket, identity, greeting).catch(() => {});
  });
}

export function disconnect(): void {
  stopExpectingLogin();
  stopReconnecting();
  current?.socket.disconnect();
  current = null;
  setRelaySocket(null);
  setLoggedIn(false);
  noteRelay("down");
  timers.clear();
  disconnectMailboxSocket();
  closeForeignRelays();
  stopMailboxPushSubscription();
  stopCallWakeService();
  forgetLogin();
  cancelOutboxScheduler();
  avatarSentTo().clear();
  groupAvatarSentTo().clear();
}

let isForegroundArmed = false;

function armForegroundReconnect(): void {
  if (isForegroundArmed) return;
  isForegroundArmed = true;
  appState.onChange((status) => {
    const { identity, status: load } = useIdentity.getState();
    if (status !== "active" || !identity || load === "loading") return; // another profile opens
    void syncNow(identity).catch(() => {});
  });
}

/** Ends when the mail that waits has been fetched, and what was left to send has been tried. */
export async function syncNow(identity: Identity): Promise<void> {
  if (isRelayPaused()) return;
  if (isDuress()) {
    // The connection of before stays: the decoy shows as well whether there is a network.
    if (current && !current.socket.connected) revive(current);
    return;
  }
  if (!current) connect(identity);
  else if (!current.socket.connected) revive(current);
  await Promise.allSettled([drainMailboxNow(identity), flushOutbox(identity)]);
}

function revive(connection: Connection): void {
  const { socket, overTor } = connection;
  if (!overTor) return void socket.connect();
  stopReconnecting();
  redial(socket);
  reconnectLater(socket, () => connection.isUp);
}

/**
 * The connection to the own mailbox, and the stream that tells of mail whatever else is down. May be
 * called again at any time.
 */
export function connectMailboxForIdentity(identity: Identity): void {
  if (!MAILBOX_ENABLED || isDuress() || isRelayPaused()) return;
  const connectMailbox = () =>
    void connectMailboxSocket((envelope) => handleIncomingV2(envelope, identity));
  connectMailbox();
  startMailboxPushSubscription(() => {
    connectMailbox();
    fetchMailSoon(identity);
  });
  void drainMailboxNow(identity);
}

/**
 * A connection that is up brings the mail by itself, at no cost. It is fetched all the same, a
 * little later, in case the connection is dead and doesn't know it yet.
 */
function fetchMailSoon(identity: Identity): void {
  if (!isMailboxAuthed()) void drainMailboxNow(identity);
  else if (!timers.isSet("fetch")) {
    timers.set("fetch", FETCH_DELAY_MS, () => void drainMailboxNow(identity));
  }
}

export function relayForPreKeys(): PreKeyRelay | null {
  const socket = getSocket();
  return socket && { request: requestRelay, emit: (event, body) => void socket.emit(event, body) };
}
