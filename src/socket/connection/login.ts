/*
 * Does the work that is due once the home relay has accepted a login, for the socket it came in
 * on. Some steps start at once in the background, where a failure stops none of the others; the
 * rest wait for the device id. After each wait the socket is compared with the current one, since
 * another may have taken its place. The profile is broadcast last, once the contacts have loaded.
 * What keeps running afterwards is ended by forgetLogin.
 */
import { REMOTE_PUSH_ENABLED, SEALED_TRANSPORT_VERSION } from "@/config";
import { getOwnDeliveryToken, hashDeliveryToken } from "@/crypto/deliveryToken";
import type { Identity } from "@/crypto/identity";
import { forgetOldMail } from "@/db/local";
import { registerForPush } from "@/runtime/services";
import { useAppVersion, type VersionAdvertisement } from "@/store/appVersion";
import { useContacts } from "@/store/contacts";
import { markRegisteredBySocketAuth } from "@/store/identity";
import { isNumber, isRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { fetchDevices } from "../linkedDevices";
import { flushOutbox } from "../outbox";
import { broadcastProfileUpdate } from "../profile/broadcast";
import { runMigrationHousekeeping, stopMigrationHousekeeping } from "../relayMove/housekeeping";
import { getSocket, type RelaySocket, requestRelay } from "../relaySocket";
import { sendDueAfterLogin } from "../scheduled/due";
import { awaitClock, stopWatchingClock, watchClock } from "./clockWatch";
import { getDeviceId } from "./deviceId";
import { renewPreKeys, stopRenewingPreKeys } from "./preKeyRenewal";

/** What follows every login at the home relay, after a new connection too. */

const OLD_PUSH_TOKEN_ITEM = "orvel.pushToken";

interface Greeting {
  /** One-time prekeys that the relay still has of this identity. */
  opkCount: number;
  app: VersionAdvertisement | null;
}

/**
 * A malformed greeting is no error. Without a number, opkCount is 0, which is below the 20 that
 * renewPreKeys wants, so an upload follows.
 */
function parseGreeting(payload: unknown): Greeting {
  const { opkCount, app } = isRecord(payload) ? payload : {};
  return {
    opkCount: isNumber(opkCount) ? opkCount : 0,
    app: isRecord(app) ? app : null,
  };
}

/** What one step can't do, the next login does; the others don't wait for it. */
const inBackground = (step: () => unknown): void => void (async () => step())().catch(() => {});

export async function followLogin(
  socket: RelaySocket,
  identity: Identity,
  payload: unknown,
): Promise<void> {
  const { opkCount, app } = parseGreeting(payload);
  const { orvelId, secretKey } = identity;
  const isCurrent = () => getSocket() === socket;

  inBackground(() => fetchDevices(identity)); // what is written from now on is copied to them
  markRegisteredBySocketAuth(orvelId);
  inBackground(() => runMigrationHousekeeping(identity));
  useAppVersion.getState().applyAdvertisement(app);
  // Has to come before awaitClock, which then waits for the request begun here, five seconds at
  // most.
  watchClock(identity); // renews the credentials for calls too
  inBackground(() => awaitClock(identity).then(forgetOldMail)); // by a clock that is ahead, all mail is old

  const deviceId = await getDeviceId(secretKey.slot);
  if (!isCurrent()) return;
  socket.auth.deviceId = deviceId;

  void flushOutbox(identity);
  void sendDueAfterLogin();
  if (REMOTE_PUSH_ENABLED) {
    inBackground(registerForPush);
    inBackground(withdrawOldPushToken);
  }
  if (SEALED_TRANSPORT_VERSION === "v2") inBackground(() => registerDeliveryToken(socket));

  // A failed upload is swallowed in there, so the broadcast still follows.
  await renewPreKeys(socket, identity, deviceId, opkCount);
  if (isCurrent()) broadcastOnceThereAreContacts(identity);
}

/** Earlier versions were woken through the platform's push service. */
async function withdrawOldPushToken(): Promise<void> {
  const token = await ss.get(OLD_PUSH_TOKEN_ITEM);
  if (!token) return;
  const { ok } = await requestRelay("push:unregister", { token, platform: "android" });
  // After a refusal the token stays stored, and the next login asks again.
  if (!ok) return;
  await Promise.all([
    ss.delete(OLD_PUSH_TOKEN_ITEM),
    ss.delete(`${OLD_PUSH_TOKEN_ITEM}.confirmed`),
  ]);
}

async function registerDeliveryToken(socket: RelaySocket): Promise<void> {
  const token = await getOwnDeliveryToken();
  socket.emit("deliveryToken:register", { tokenHashB64: hashDeliveryToken(token) });
}

let stopWaitingForContacts: (() => void) | null = null;

function broadcastOnceThereAreContacts(identity: Identity): void {
  // At most one subscription waits: a further login replaces that of the login before.
  stopWaitingForContacts?.();
  if (useContacts.getState().contacts.length > 0) {
    inBackground(() => broadcastProfileUpdate(identity));
    return;
  }
  stopWaitingForContacts = useContacts.subscribe(({ loading }) => {
    // The first change that finds loading over ends the wait, even if the list is still empty.
    if (loading) return;
    stopWaitingForContacts?.();
    inBackground(() => broadcastProfileUpdate(identity));
  });
}

/** For a connection that ends. */
export function forgetLogin(): void {
  // A followLogin that is still waiting isn't cancelled here. It stops at its next isCurrent,
  // because disconnect has set the socket to null before.
  stopMigrationHousekeeping();
  stopRenewingPreKeys();
  stopWatchingClock();
  stopWaitingForContacts?.();
  stopWaitingForContacts = null;
}
