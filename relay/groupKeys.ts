/*
 * Holds encrypted group keys in memory, in one list per recipient. Each distribution gets an id of
 * its own when it is taken in, and stays listed until that id is reported as taken or the
 * recipient is forgotten.
 */
import { randomUUID } from "node:crypto";
import { type Fields, recordsOf, textOf } from "./input";

const MAX_DISTRIBUTIONS = 512;

interface Distribution {
  groupId: string;
  ciphertextB64: string;
  nonceB64: string;
  distId: string;
}

/** Keys for the members of a group, kept until each recipient has taken its own. */
export class GroupKeys {
  private readonly waiting = new Map<string, Distribution[]>();
  /**
   * The same map, not a copy; it has to be declared after it, since fields are set in order.
   */
  readonly stored = [this.waiting];

  /** Gives what each recipient is to get. */
  take(payload: Fields): [recipient: string, Distribution][] {
    const groupId = textOf(payload, "groupId");
    return recordsOf(payload, "distributions", MAX_DISTRIBUTIONS).map((fields) => {
      const recipient = textOf(fields, "orvelId");
      const ciphertextB64 = textOf(fields, "ciphertextB64");
      const nonceB64 = textOf(fields, "nonceB64");
      const distribution = { groupId, ciphertextB64, nonceB64, distId: randomUUID() };
      // A new list each time, so one that was handed out before doesn't change under its reader.
      this.waiting.set(recipient, [...this.waitingFor(recipient), distribution]);
      return [recipient, distribution];
    });
  }

  waitingFor(recipient: string): readonly Distribution[] {
    return this.waiting.get(recipient) ?? [];
  }

  /**
   * An id that isn't waiting changes nothing.
   */
  taken(recipient: string, distId: string): void {
    const left = this.waitingFor(recipient).filter((one) => one.distId !== distId);
    this.waiting.set(recipient, left);
  }

  forget(recipient: string): void {
    this.waiting.delete(recipient);
  }
}
