import { randomUUID } from "node:crypto";
import { groupMessageId } from "@/socket/groups/payload";
import type { Message } from "@/types/message";
import type { Phone } from "./phone";
import type { Relays } from "./relays";
import { until } from "./until";

/**
 * Every text that people have written, and what has to become of it: whoever it is for has it once, and
 * each writer's in the order of writing. It may be missing there only in four cases:
 *
 * - Its time was over. Then a relay had taken it: nothing disappears that was never sent.
 * - Its reader had read it on a phone that was lost, or in a storage that was put back since. What its
 *   writer knows to be read isn't sent once more.
 * - Its writer has lost it, with a phone or by putting an older storage back, and nobody is left who could
 *   repeat it. Then the text had never left, or a relay has lost it, or its reader's phone was lost as
 *   well, or couldn't read it: one of the two had lost what is needed for that.
 * - Its reader had lost it, and then the phone as well, before it came again. A backup doesn't say what was
 *   missing when it was made, and what was deleted by then stays away.
 *
 * No text goes by its reader's name at once when the writer knows a mailbox.
 */

interface Text {
  /** No other is the same. */
  body: string;
  id: string;
  /** On the relays' clock. */
  writtenAt: number;
  writer: Phone;
  readers: readonly Phone[];
  groupId: string | null;
  /** It disappears by itself. */
  hasTimer: boolean;
  /** Nothing had ended the app before the text was in the chat. */
  isStored: boolean;
  /** Its writer has sent it again later, and so it may stand below newer ones. */
  isRetried: boolean;
}

/** A phone was lost, or its storage put back. */
interface Loss {
  phone: Phone;
  /** On the relays' clock. */
  at: number;
  /** What had been written by then. */
  written: number;
  /** The texts that are on no phone of its user any more, and how far they had come. */
  gone: Map<string, Message>;
  /** The ids of those that it couldn't read, and had yet to ask for. */
  unasked: Set<string>;
}

/** Whatever a phone shows, by chat. */
type Chats = Map<string, Message[]>;

const FIRST_PROFILE = "self";
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
/** A text isn't given up earlier. The phones' clocks differ by minutes. */
const MIN_AGE_OF_FAILED_MS = 23 * HOUR_MS;
/** After that a text has been read, and not only taken by a relay. */
const READING_MS = 5 * MINUTE_MS;
/** Until then only a mailbox that is known gets a text. */
const BY_NAME_AFTER_MS = 3 * MINUTE_MS;
const SHOWN = 10;

const isUnsent = ({ deliveryStatus }: Message): boolean =>
  deliveryStatus === "pending" || deliveryStatus === "failed";

export class Ledger {
  private readonly texts: Text[] = [];
  private readonly losses: Loss[] = [];
  private readonly chatIds = new Map<Phone, Set<string>>();
  private readonly faultsOnTheWay: string[] = [];
  /** Texts with a timer that were read. They may have come under other ids than their own. */
  private readonly arrived = new Map<Phone, Set<string>>();
  /** From writers to those readers whose mailboxes they knew after the last text. */
  private readonly waysToMailboxes = new Set<string>();

  constructor(private readonly relays: Relays) {}

  get size(): number {
    return this.texts.length;
  }

  private now(): number {
    return Date.now() + this.relays.aheadMs;
  }

  /** Ends with the first attempt to send it. Gives what went wrong with that, which is no fault. */
  write(writer: Phone, reader: Phone, body: string): Promise<string> {
    const text = this.add(writer, [reader], null, body);
    return this.store(text, async () => {
      const { messages, write } = writer.app;
      const hasTimer = async () => (await messages.getEphemeralTimer(reader.orvelId)) > 0;
      text.hasTimer = await hasTimer();
      try {
        await write(reader.orvelId, body, undefined, text.id);
      } finally {
        text.hasTimer ||= await hasTimer();
      }
      await this.checkWay(text, reader).catch(() => {}); // the phone is off again
    });
  }

  /** Nothing is asked before it leaves, or a later text could overtake it. */
  private async checkWay({ id, writer, body, writtenAt }: Text, reader: Phone): Promise<void> {
    const way = `${writer.orvelId} ${reader.orvelId}`;
    const wasKnown = this.waysToMailboxes.delete(way);
    if (!(await writer.app.knowsMailboxes(reader.orvelId))) return;
    this.waysToMailboxes.add(way);
    if (this.now() - writtenAt >= BY_NAME_AFTER_MS) return; // days have passed before the first attempt
    if (wasKnown && this.relays.all.some((relay) => relay.hasSeenByName(id))) {
      this.faultsOnTheWay.push(`went by name at once: ${body}`);
    }
  }

  writeToGroup(
    writer: Phone,
    readers: readonly Phone[],
    groupId: string,
    body: string,
  ): Promise<string> {
    const text = this.add(writer, readers, groupId, body);
    return this.store(text, async () => writer.app.writeToGroup(groupId, body, undefined, text.id));
  }

  private add(
    writer: Phone,
    readers: readonly Phone[],
    groupId: string | null,
    body: string,
  ): Text {
    const facts = { hasTimer: false, isStored: false, isRetried: false };
    const writtenAt = this.now();
    const text = { body, id: randomUUID(), writtenAt, writer, readers, groupId, ...facts };
    this.texts.push(text);
    for (const reader of readers) {
      this.chatsOf(writer).add(groupId ?? reader.orvelId);
      this.chatsOf(reader).add(groupId ?? writer.orvelId);
    }
    return text;
  }

  /** A refusal is no fault: the text waits and goes later. */
  private async store(text: Text, write: () => Promise<unknown>): Promise<string> {
    const failure = await write().then(
      () => "",
      (error: unknown) => String(error),
    );
    text.isStored = !/phone is off|crashed|profile|no contact|no identity|group_not_found/i.test(
      failure,
    );
    return failure;
  }

  /** `change` takes from the phone what it has stored. Nothing arrives there meanwhile. */
  async lose(phone: Phone, change: () => Promise<void>): Promise<void> {
    await phone.cut();
    await phone.kill();
    await phone.start();
    await phone.app.profiles.switchProfile(FIRST_PROFILE);
    const before = await this.read(phone);
    const unasked = await this.findUnasked(phone);
    await this.noteArrived(phone);
    const written = this.texts.length;
    const at = this.now();
    await phone.kill();
    await change();
    const after = await until(() => this.read(phone));
    const gone = new Map<string, Message>();
    for (const [chatId, messages] of before) {
      const kept = new Set(after.get(chatId)?.map(({ id }) => id));
      for (const one of messages) if (!kept.has(one.id)) gone.set(one.id, one);
    }
    this.losses.push({ phone, at, written, gone, unasked });
    for (const way of this.waysToMailboxes) {
      if (way.startsWith(phone.orvelId)) this.waysToMailboxes.delete(way);
    }
  }

  /** A relay has taken it, and then lost it. */
  isLostByRelay(body: string): boolean {
    const text = this.texts.find((one) => one.body === body);
    return text !== undefined && this.relays.all.some((relay) => relay.hasLost(text.id));
  }

  private async findUnasked({ app }: Phone): Promise<Set<string>> {
    const unasked = new Set<string>();
    for (const { jobId, recipientOrvelId: writerId } of await app.db.loadOutboxJobs()) {
      if (!jobId.startsWith("ask ")) continue;
      const texts = this.texts.filter(({ writer }) => writer.orvelId === writerId);
      const ids = texts.map(({ id }) => id);
      for (const id of await app.unreadable(writerId, ids)) unasked.add(id);
    }
    return unasked;
  }

  private async noteArrived(phone: Phone): Promise<void> {
    const arrived = this.arrived.get(phone) ?? new Set();
    this.arrived.set(phone, arrived);
    const open = this.texts.filter(
      ({ id, hasTimer, readers }) => hasTimer && readers.includes(phone) && !arrived.has(id),
    );
    for (const writer of new Set(open.map((text) => text.writer))) {
      const ids = open.filter((text) => text.writer === writer).map(({ id }) => id);
      for (const id of await phone.app.handled(writer.orvelId, ids)) arrived.add(id);
    }
  }

  /** As someone does who sees that texts have failed. */
  async retryFailed(phone: Phone): Promise<void> {
    for (const [chatId, messages] of await this.read(phone)) {
      const failed = messages.filter(({ deliveryStatus }) => deliveryStatus === "failed");
      const hasTimer = (await phone.app.messages.getEphemeralTimer(chatId)) > 0;
      for (const { body } of failed) {
        const text = this.texts.find((one) => one.body === body);
        if (!text) continue;
        const ageMs = this.now() - text.writtenAt;
        const isEarly = ageMs < MIN_AGE_OF_FAILED_MS;
        if (isEarly && !text.isRetried && !this.hasLostSince(phone, text)) {
          const minutes = Math.round(ageMs / MINUTE_MS);
          this.faultsOnTheWay.push(`given up after ${minutes} minutes: ${body}`);
        }
        text.isRetried = true;
        text.hasTimer ||= hasTimer; // it goes by the chat's
      }
      if (failed.length > 0) await phone.app.retryFailed(chatId);
    }
  }

  /** All phones are on, and in their first profile. */
  async faults(): Promise<string[]> {
    const phones = [...this.chatIds.keys()];
    const chats = new Map<Phone, Chats>();
    for (const phone of phones) {
      chats.set(phone, await this.read(phone));
      await this.noteArrived(phone);
    }
    const faults: string[] = [];
    for (const text of this.texts) {
      const own = this.copies(chats, text, text.writer)[0];
      const found = [this.faultAtWriter(text, own)];
      for (const reader of text.readers) {
        const fault = this.faultAtReader(text, own, reader, chats);
        const isMissing = fault && this.copies(chats, text, reader).length === 0;
        found.push(isMissing && !own && (await isNotedAsUnreadable(reader, text)) ? null : fault);
      }
      faults.push(...found.filter((fault) => fault !== null));
    }
    return [...this.faultsOnTheWay, ...faults, ...this.faultsOfOrder(chats)];
  }

  private faultAtWriter(text: Text, own: Message | undefined): string | null {
    const { body, writer, isStored, hasTimer } = text;
    if (own) return isUnsent(own) ? `still ${own.deliveryStatus}: ${body}` : null;
    if (!isStored || this.lastSeen(writer, text)) return null;
    if (!hasTimer) return `gone from its writer's chat: ${body}`;
    const hasLeft = text.readers.some((reader) => this.hasLeft(text, reader));
    return hasLeft ? null : `disappeared unsent: ${body}`;
  }

  private faultAtReader(
    text: Text,
    own: Message | undefined,
    reader: Phone,
    chats: ReadonlyMap<Phone, Chats>,
  ): string | null {
    const copies = this.copies(chats, text, reader).length;
    if (copies === 1) return null;
    if (copies > 1) return `there ${copies} times for ${reader.name}: ${text.body}`;
    if (text.hasTimer && this.hasLeft(text, reader)) return null;
    if (own?.deliveryStatus === "read" && this.lastSeen(reader, text)) return null;
    if (this.wasLostTwice(reader, text)) return null;
    if (!own && this.isPastHelp(text, reader, chats)) return null;
    return `never arrived for ${reader.name}: ${text.body}`;
  }

  /** Nobody can repeat it. */
  private isPastHelp(text: Text, reader: Phone, chats: ReadonlyMap<Phone, Chats>): boolean {
    if (this.lastSeen(reader, text) || this.wasUnasked(reader, text)) return true;
    if (!text.isStored && !this.isTaken(text, reader)) return true;
    const lost = this.lastSeen(text.writer, text);
    if (!lost) return false;
    // The relay doesn't know the ids of a group's texts.
    const id = text.groupId === null ? text.id : undefined;
    // What still lies there now went to a phone that was lost by then.
    const isWithRelay = this.relays.all.some((relay) => relay.hasLost(id) || relay.hasMail(id));
    return isUnsent(lost) || isWithRelay || this.mayBeUnreadable(text, reader, chats);
  }

  private faultsOfOrder(chats: ReadonlyMap<Phone, Chats>): string[] {
    const faults: string[] = [];
    const places = new Map(this.texts.map((text, place) => [text.body, { text, place }]));
    for (const [phone, ofPhone] of chats) {
      for (const messages of ofPhone.values()) {
        const last = new Map<Phone, { text: Text; place: number; message: Message }>();
        for (const message of messages) {
          const found = places.get(wordsOf(message));
          if (!found || found.text.isRetried) continue;
          const { writer, body } = found.text;
          const before = last.get(writer);
          if (before && before.place > found.place) {
            const wrong = `${before.text.body} (${clockOf(before.message.createdAt)}), ${body} (${clockOf(message.createdAt)})`;
            faults.push(`above what was written before it, at ${phone.name}: ${wrong}`);
          }
          last.set(writer, { ...found, message });
        }
      }
    }
    return faults;
  }

  private chatsOf(phone: Phone): Set<string> {
    const chats = this.chatIds.get(phone) ?? new Set();
    this.chatIds.set(phone, chats);
    return chats;
  }

  private async read(phone: Phone): Promise<Chats> {
    const chats: Chats = new Map();
    for (const id of this.chatsOf(phone)) {
      chats.set(id, await phone.app.db.loadMessagesByChat(id));
    }
    return chats;
  }

  private copies(chats: ReadonlyMap<Phone, Chats>, text: Text, phone: Phone): Message[] {
    const { groupId, writer, readers, body } = text;
    const peer = phone === writer ? readers[0] : writer;
    const messages = chats.get(phone)?.get(groupId ?? peer?.orvelId ?? "") ?? [];
    return messages.filter((message) => wordsOf(message) === body);
  }

  /** Of a text that the phone's user has lost. */
  private lastSeen(phone: Phone, { body }: Text): Message | undefined {
    return this.losses
      .filter((loss) => loss.phone === phone)
      .flatMap(({ gone }) => [...gone.values()])
      .findLast((message) => wordsOf(message) === body);
  }

  private wasLostTwice(reader: Phone, { body }: Text): boolean {
    const ofReader = this.losses.filter(({ phone }) => phone === reader);
    const first = ofReader.findIndex(({ gone }) =>
      [...gone.values()].some((message) => wordsOf(message) === body),
    );
    return first >= 0 && first < ofReader.length - 1;
  }

  private hasLostSince(phone: Phone, text: Text): boolean {
    const place = this.texts.indexOf(text);
    return this.losses.some((loss) => loss.phone === phone && loss.written > place);
  }

  private wasUnasked(reader: Phone, { id }: Text): boolean {
    return this.losses.some(({ phone, unasked }) => phone === reader && unasked.has(id));
  }

  /** A phone had been lost, and nothing had told the writer yet that its reader needs another session. */
  private mayBeUnreadable(text: Text, reader: Phone, chats: ReadonlyMap<Phone, Chats>): boolean {
    if (this.hasLostSince(reader, text)) return true;
    const { writer } = text;
    const place = this.texts.indexOf(text);
    const before = this.losses.filter(
      ({ phone, written }) => (phone === reader || phone === writer) && written <= place,
    );
    if (before.length === 0) return false;
    const since = this.texts.slice(Math.max(...before.map(({ written }) => written)), place);
    const answers = since.filter((one) => one.writer === reader && one.readers.includes(writer));
    return !answers.some((one) =>
      [this.lastSeen(writer, one), ...this.copies(chats, one, writer)].some(
        (seen) => seen && one.writtenAt < text.writtenAt - READING_MS,
      ),
    );
  }

  /** By its reader's name it goes under an id of its own. */
  private hasLeft(text: Text, reader: Phone): boolean {
    const { orvelId } = reader;
    return (
      this.isTaken(text, reader) ||
      (this.arrived.get(reader)?.has(text.id) ?? false) ||
      this.relays.all.some((relay) => relay.hasNamed(orvelId, text.writtenAt))
    );
  }

  private isTaken(text: Text, reader: Phone): boolean {
    return this.relays.all.some((relay) => relay.hasTaken(envelopeId(text, reader)));
  }
}

const envelopeId = ({ id, groupId }: Text, reader: Phone): string =>
  groupId === null ? id : groupMessageId(id, reader.orvelId);

/** The reader's phone has asked for it in vain: its writer's was lost by then. */
async function isNotedAsUnreadable({ app }: Phone, { id, writer }: Text): Promise<boolean> {
  return (await app.unreadable(writer.orvelId, [id])).length > 0;
}

const clockOf = (ms: number): string => new Date(ms).toISOString().slice(8, 23);

/** In a group the writer's name stands before them. */
const wordsOf = ({ body, direction, chatId, senderId }: Message): string =>
  direction === "in" && senderId !== chatId ? body.slice(body.indexOf(": ") + 2) : body;

/** For people to read. */
export const shortened = (faults: readonly string[]): string[] =>
  faults.length <= SHOWN
    ? [...faults]
    : [...faults.slice(0, SHOWN), `and ${faults.length - SHOWN} more`];
