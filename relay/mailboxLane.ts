/*
 * Serves a connection that proves with signatures over one nonce that it owns its mailboxes. Until
 * then login is the only event; afterwards the lane delivers waiting and new mail, and takes
 * envelopes, acknowledgements and push endpoints. The set of allowed events is swapped as the
 * state changes, and the lane asks for it anew at each event.
 */
import { randomBytes } from "node:crypto";
import type { Socket } from "socket.io";
import { toB64 } from "@/utils/encoding";
import { parseJson } from "@/utils/json";
import { endOf, sealedOf } from "./envelopes";
import { bytesOf, type Fields, fieldsOf, Refusal, recordsOf, textOf } from "./input";
import { type Answer, DONE, type LaneEvents, refuse, serveLane } from "./lane";
import { MAILBOX_NONCE_BYTES, type Mailboxes } from "./mailboxes";
import type { ProofOfWork } from "./proofOfWork";
import { checkSignature, type MailboxClaim, mailboxClaimOf } from "./signatures";
import type { TestControls } from "./testControls";

const MAX_FURTHER_MAILBOXES = 31;
const MAILBOX_ID_BYTES = 16;
const MAX_ENDPOINT_LENGTH = 512;

interface MailboxLaneDeps {
  mailboxes: Mailboxes;
  /** What a lane works once before it puts mail into boxes; nothing when null. */
  work: ProofOfWork | null;
  controls: TestControls;
  now: () => number;
}

/** A connection that logs in as one or more mailboxes; who stands behind them stays unknown. */
export function openMailboxLane(socket: Socket, handshake: Fields, deps: MailboxLaneDeps): void {
  const { mailboxes, work, controls, now } = deps;
  const first = mailboxClaimOf(handshake);
  const further = furtherClaimsOf(handshake);
  // Fresh for each connection, so a signature from an earlier login doesn't fit.
  const nonce = randomBytes(MAILBOX_NONCE_BYTES);
  const claims = [first, ...further];
  let hasWorked = work === null;
  let events: LaneEvents = { "mailbox:auth:response": login };
  // Passed as a function, not as a value, or the lane would stay with the login event.
  serveLane(socket, controls, () => events);
  socket.emit("mailbox:challenge", { nonce: toB64(nonce) });

  function login(payload: Fields): Answer {
    // One attempt only: if the check fails, no event is left to try again with.
    events = {};
    try {
      checkSignature(payload, "sig", nonce, first.signPublicKey);
      checkFurther(payload);
    } catch (error) {
      refuse(socket, error instanceof Refusal ? error.code : "malformed", "mailbox:auth:response");
      socket.disconnect();
      // The refusal has gone out already; a failed answer here could send a second one.
      return DONE;
    }
    events = loggedInEvents;
    socket.emit("auth:ok", {});
    // Stored mail goes first, then the box is watched. Both happen in one synchronous run, so no
    // envelope can slip in between and be missed.
    const stops = claims.map(({ mailboxId }) => {
      for (const envelope of mailboxes.list(mailboxId)) socket.emit("envelope:mb", envelope);
      return mailboxes.receive(mailboxId, (envelope) => {
        // The test controls decide how many copies go out; with 0 the envelope is lost on its way,
        // yet true is returned.
        for (let copies = controls.takeCopies(); copies > 0; copies--) {
          socket.emit("envelope:mb", envelope);
        }
        return true;
      });
    });
    socket.on("disconnect", () => {
      for (const stop of stops) stop();
    });
    return DONE;
  }

  function checkFurther(payload: Fields): void {
    if (further.length === 0) return;
    const signatures = recordsOf(payload, "extraSigs", MAX_FURTHER_MAILBOXES);
    for (const { mailboxId, signPublicKey } of further) {
      // Matched by mailbox, so the order of the signatures doesn't matter. One missing leaves an
      // empty record for the check.
      const signature = signatures.find((fields) => fields.mailboxId === mailboxId) ?? {};
      checkSignature(signature, "sig", nonce, signPublicKey);
    }
  }

  const loggedInEvents: LaneEvents = {
    "envelope:mb": (payload) => {
      const envelope = sealedOf(payload, now());
      // An envelope's "to" may be any text up to 64 characters; in this lane it must also decode
      // to 16 bytes.
      bytesOf(payload, "to", MAILBOX_ID_BYTES);
      if (!hasWorked && work) {
        // The refusal carries a challenge, so the client can solve it and send the envelope again
        // with "pow".
        if (!payload.pow) throw new Refusal("pow_required", 403, { ...work.challenge() });
        const solution = fieldsOf(payload.pow);
        work.check(solution.challenge, solution.nonce);
        // Reached only when the check didn't throw. Later envelopes on this connection need no
        // work.
        hasWorked = true;
      }
      if (payload.wakeHint !== "silent") mailboxes.wake(envelope.to);
      return { ok: true, delivered: mailboxes.put(envelope, endOf(payload, now())) };
    },
    "envelope:ack": (payload) => {
      const id = textOf(payload, "id");
      // The client doesn't say which box the envelope lay in, so each of its own is tried, and no
      // others.
      for (const { mailboxId } of claims) mailboxes.acknowledge(mailboxId, id);
      return DONE;
    },
    "mailbox:push:endpoint": (payload) => {
      requireOwn(payload);
      const mailboxId = textOf(payload, "mailboxId");
      // Only an explicit null removes the endpoint; a missing one is refused as malformed.
      if (payload.endpoint === null) mailboxes.endpoints.delete(mailboxId);
      else {
        const endpoint = textOf(payload, "endpoint", MAX_ENDPOINT_LENGTH);
        if (!endpoint.startsWith("https://")) throw new Refusal("malformed:endpoint");
        mailboxes.endpoints.set(mailboxId, endpoint);
      }
      return DONE;
    },
    "mailbox:push:token": (payload) => {
      requireOwn(payload);
      return DONE;
    },
  };

  // Being logged in is not enough: the box must be among those whose signatures were checked.
  function requireOwn(payload: Fields): void {
    if (!claims.some(({ mailboxId }) => mailboxId === payload.mailboxId)) {
      throw new Refusal("not_your_mailbox");
    }
  }
}

/** Handshake values are texts, so the list arrives as JSON. */
function furtherClaimsOf(handshake: Fields): MailboxClaim[] {
  if (handshake.binds === undefined) return [];
  // A longer limit than the usual 1000 characters, which 31 claims with their keys would exceed.
  const binds = parseJson(textOf(handshake, "binds", 10_000));
  // Wrapped into a record so that the usual check applies: anything but a list of at most 31
  // records is refused.
  return recordsOf({ binds }, "binds", MAX_FURTHER_MAILBOXES).map(mailboxClaimOf);
}
