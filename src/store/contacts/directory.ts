import {
  ApiError,
  type IdentityRecord,
  lookupIdentity,
  lookupIdentityAt,
  lookupIdentityOn,
} from "@/api/identityDirectory";
import { getHomeRelay, officialRelayBaseUrl, relayFor } from "@/net/homeRelay";
import { canonicalRelay, OFFICIAL_RELAY, type RelayRef, sameRelay } from "@/net/relay";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { translate } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import { WordedError } from "@/utils/wordedError";

/** What relays say about people. Null stands for the official relay. */

function askRelay(relay: RelayRef | null, orvelId: string): Promise<IdentityRecord> {
  if (sameRelay(relay, getHomeRelay())) return lookupIdentity(orvelId);
  const foreign = relay ?? OFFICIAL_RELAY;
  return foreign
    ? lookupIdentityAt(foreign, orvelId)
    : lookupIdentityOn(officialRelayBaseUrl(), orvelId);
}

/** From the relay where the contact lives. */
export const lookupContact = (
  contact: Pick<Contact, "orvelId" | "relayOnion">,
): Promise<IdentityRecord> => askRelay(relayFor(contact), contact.orvelId);

/** For a relay that is gone for good. */
const FORMER_RELAY_LIMIT_MS = 10_000;

/**
 * Whether somebody known on another relay has gone back to the official one. For some days after a move
 * both know them: then the other one counts.
 */
export async function isBackOnOfficial(contact: Contact): Promise<boolean> {
  const isKnown = (relay: RelayRef | null) =>
    askRelay(relay, contact.orvelId).then(
      ({ publicKey }) => publicKey === contact.publicKeyB64,
      () => false,
    );
  const former = relayFor(contact);
  if (!former || !(await isKnown(null))) return false;
  const isThere = withTimeLimit(FORMER_RELAY_LIMIT_MS, "", () => isKnown(former));
  return !(await isThere.catch(() => false));
}

const isUnknownThere = (error: unknown): boolean =>
  error instanceof ApiError && error.status === 404;

/** Nothing was said about the person, so it may help to ask again. */
export class NoAnswerError extends WordedError {}

/** The relay has decided. One that has too much to do, or a fault, or answers nonsense, hasn't. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof ApiError && error.status >= 400 && error.status < 500 && error.status !== 429;

/** In words for the user, where the relay or the connection has none. */
function explain(error: unknown, orvelId: string): unknown {
  if (isUnknownThere(error)) {
    return new WordedError(translate("addContact.unknownId", { id: orvelId }));
  }
  if (isRefusal(error)) return error;
  return new NoAnswerError(translate("scanQR.networkError"), { cause: error });
}

/**
 * Someone who is no contact yet, with the relay that knows them: the given one, else the home relay.
 * `orElseOfficial` also asks the official relay when a home relay of one's own doesn't know them.
 */
export async function lookupNewcomer(
  orvelId: string,
  given: RelayRef | null | undefined,
  orElseOfficial: boolean,
): Promise<{ record: IdentityRecord; relay: RelayRef | null }> {
  const relay = given ? canonicalRelay(given) : getHomeRelay();
  try {
    return { record: await askRelay(relay, orvelId), relay };
  } catch (error) {
    const asksOfficial = orElseOfficial && !given && relay && isUnknownThere(error);
    if (!asksOfficial) throw explain(error, orvelId);
  }
  try {
    return { record: await askRelay(null, orvelId), relay: null };
  } catch (error) {
    throw explain(error, orvelId);
  }
}
