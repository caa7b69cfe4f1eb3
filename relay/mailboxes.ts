/*
 * Keeps envelopes in memory per mailbox until they are acknowledged or too old, and passes each
 * new one at once to the receivers connected for that mailbox. `put` stores before it calls
 * receivers, so an envelope survives a connection that breaks while it is being handed over. Over
 * HTTP, an owner first gets a nonce and then signs it in the fetch, which acknowledges and lists
 * in one call. Ages are measured with the clock passed to the constructor.
 */
import { randomBytes } from "node:crypto";
import { toB64 } from "@/utils/encoding";
import type { Envelope } from "./envelopes";
import type { Route } from "./http";
import { fieldsOf, Refusal, textOf } from "./input";
import { checkSignature, mailboxClaimOf } from "./signatures";

const MAIL_LIFETIME_MS = 32 * 86_400_000;
const NONCE_LIFETIME_MS = 5 * 60_000;
export const MAILBOX_NONCE_BYTES = 32;

/** Hears of an envelope that just arrived; says whether it has handed it to the owner. */
type Receiver = (envelope: Envelope) => boolean;

interface Mail {
  envelope: Envelope;
  endsAt: number;
}

/** Mail for anonymous boxes. A box takes it before anyone has opened it. */
export class Mailboxes {
  private readonly mail = new Map<string, Mail[]>();
  private readonly receivers = new Map<string, Set<Receiver>>();
  private readonly nonces = new Map<string, { mailboxId: string; expiresAt: number }>();

  /** Where a mailbox's owner wants to be woken. */
  readonly endpoints = new Map<string, string>();
  /**
   * What the relay's `remember` can put back. Receivers and nonces stay out, as they belong to
   * live connections and unfinished fetches. Field initializers run in order, so this must stand
   * below both maps.
   */
  readonly stored = [this.mail, this.endpoints];

  constructor(
    private readonly now: () => number,
    private readonly push: (endpoint: string) => void = () => {},
    private readonly takesIdsOnce = false,
  ) {}

  wake(mailboxId: string): void {
    const endpoint = this.endpoints.get(mailboxId);
    if (endpoint) this.push(endpoint);
  }

  /** Whether a connected owner got it. It is kept all the same until it is acknowledged. */
  put(envelope: Envelope, endsAt: number): boolean {
    // Catches a repeated id only while the earlier copy is still listed; once that is acknowledged
    // or expired, the id is taken again.
    if (this.takesIdsOnce && this.list(envelope.to).some(({ id }) => id === envelope.id))
      return false;
    this.mail.set(envelope.to, [...this.mailIn(envelope.to), { envelope, endsAt }]);
    // Copied, so a receiver that ends itself while being called doesn't disturb the loop. `map`
    // before `includes` calls every receiver; `some` would stop at the first that returns true.
    const receivers = [...(this.receivers.get(envelope.to) ?? [])];
    return receivers.map((receive) => receive(envelope)).includes(true);
  }

  private mailIn(mailboxId: string): Mail[] {
    const now = this.now();
    // Both limits must lie ahead: 32 days from `createdAt`, and the envelope's own `endsAt`. The
    // filtered list is written back only by the next `put` or successful `acknowledge`.
    return (this.mail.get(mailboxId) ?? []).filter(
      ({ envelope, endsAt }) => envelope.createdAt > now - MAIL_LIFETIME_MS && endsAt > now,
    );
  }

  list(mailboxId: string): Envelope[] {
    return this.mailIn(mailboxId).map(({ envelope }) => envelope);
  }

  keeps(id: string): boolean {
    return [...this.mail.keys()].some((box) => this.list(box).some((one) => one.id === id));
  }

  acknowledge(mailboxId: string, id: string): void {
    const mail = this.mailIn(mailboxId);
    const at = mail.findIndex(({ envelope }) => envelope.id === id);
    if (at >= 0) this.mail.set(mailboxId, mail.toSpliced(at, 1));
  }

  /** Returns the function that ends it. */
  receive(mailboxId: string, receiver: Receiver): () => void {
    const receivers = this.receivers.get(mailboxId) ?? new Set();
    this.receivers.set(mailboxId, receivers.add(receiver));
    return () => void receivers.delete(receiver);
  }

  readonly routes: Route[] = [
    {
      name: "POST /mailbox/challenge",
      handle: ({ body }) => {
        const { mailboxId } = mailboxClaimOf(fieldsOf(body));
        const nonce = toB64(randomBytes(MAILBOX_NONCE_BYTES));
        this.nonces.set(nonce, { mailboxId, expiresAt: this.now() + NONCE_LIFETIME_MS });
        return { status: 200, body: { nonce } };
      },
    },
    {
      name: "POST /mailbox/fetch",
      handle: ({ body }) => {
        const fields = fieldsOf(body);
        const { mailboxId, signPublicKey } = mailboxClaimOf(fields);
        const nonce = textOf(fields, "nonce");
        const known = this.nonces.get(nonce);
        // Deleted before any check, so a nonce serves one attempt, even a failed one.
        this.nonces.delete(nonce);
        // An unknown nonce gives undefined, which differs from the mailbox id, so `known` exists
        // wherever its expiry is read.
        if (known?.mailboxId !== mailboxId || known.expiresAt <= this.now()) {
          throw new Refusal("nonce_unknown", 401);
        }
        // The signature covers the nonce's decoded bytes, not its base64 text.
        checkSignature(fields, "sig", Buffer.from(nonce, "base64"), signPublicKey);
        const ackIds = Array.isArray(fields.ackIds) ? fields.ackIds : [];
        // Done before listing, so the answer no longer holds what this request acknowledges.
        for (const id of ackIds) this.acknowledge(mailboxId, String(id));
        return { status: 200, body: { envelopes: this.list(mailboxId) } };
      },
    },
  ];
}
