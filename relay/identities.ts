/*
 * Registers, tells and deletes identities, kept in memory by their id. Registration costs a proof
 * of work, and deletion needs a signature by the registered key. Lies are laid over a record only
 * when it is told, so the relay's own checks go on using the true one.
 */
import { deriveOrvelId } from "@/crypto/orvelId";
import { toB64 } from "@/utils/encoding";
import type { Route } from "./http";
import { bytesOf, fieldsOf, Refusal, textOf } from "./input";
import type { ProofOfWork } from "./proofOfWork";
import { checkSignedRequest } from "./signatures";

export interface IdentityRecord {
  publicKey: string;
  signingPublicKey: string;
}

/** The directory of the identities that live on this relay. */
export class Identities {
  private readonly records = new Map<string, IdentityRecord>();
  readonly stored = [this.records];
  private readonly lies = new Map<string, Partial<IdentityRecord>>();

  constructor(
    private readonly work: ProofOfWork,
    private readonly now: () => number,
    private readonly onDeleted: (orvelId: string) => void,
  ) {}

  get(orvelId: string): IdentityRecord | undefined {
    return this.records.get(orvelId);
  }

  /** Fails for one that isn't here. */
  require(orvelId: string): IdentityRecord {
    const record = this.records.get(orvelId);
    if (!record) throw new Refusal("not_found", 404);
    return record;
  }

  /** What the relay tells others, which a test can make wrong. */
  told(orvelId: string): IdentityRecord {
    // The lie is spread last and wins, but only in the fields it has. An unknown id is refused
    // even when there is a lie about it.
    return { ...this.require(orvelId), ...this.lies.get(orvelId) };
  }

  /**
   * Replaces an earlier lie as a whole; an empty one restores the truth.
   */
  lieAbout(orvelId: string, lie: Partial<IdentityRecord>): void {
    this.lies.set(orvelId, lie);
  }

  /**
   * The challenge has to stand before "/identity/:id": the router takes the first fit, and ":id"
   * would match "challenge" too.
   */
  readonly routes: Route[] = [
    {
      name: "GET /identity/challenge",
      handle: () => ({ status: 200, body: this.work.challenge() }),
    },
    {
      name: "POST /identity",
      handle: ({ body }) => {
        const fields = fieldsOf(body);
        this.work.check(fields.powChallenge, fields.powNonce);
        const orvelId = textOf(fields, "orvelId");
        const publicKey = bytesOf(fields, "publicKey", 32);
        const signingPublicKey = bytesOf(fields, "signingPublicKey", 32);
        // The id follows from the public key, so nobody can register an id for a key that doesn't
        // yield it.
        if (deriveOrvelId(publicKey) !== orvelId) throw new Refusal("forged_orvel_id", 403);
        // A registered signing key is never overwritten; the identity must be deleted first.
        if (this.records.has(orvelId)) throw new Refusal("already_registered", 409);
        this.records.set(orvelId, {
          publicKey: toB64(publicKey),
          signingPublicKey: toB64(signingPublicKey),
        });
        return { status: 201, body: { ok: true } };
      },
    },
    {
      name: "GET /identity/:id",
      handle: ({ param }) => ({ status: 200, body: this.told(param) }),
    },
    {
      name: "DELETE /identity/:id",
      handle: ({ param, body }) => {
        const { signingPublicKey } = this.require(param);
        // The id and "delete" go into the check along with the stored key, and it must come before
        // anything is removed.
        checkSignedRequest(fieldsOf(body), param, "delete", signingPublicKey, this.now());
        this.records.delete(param);
        this.onDeleted(param);
        return { status: 200, body: { ok: true } };
      },
    },
  ];
}
