import { setTimeout as pause } from "node:timers/promises";
import { OFFICIAL_ONION } from "@/config";
import type { BackupEnvelope } from "@/crypto/backup";
import { instanceFor } from "@/notifications/unifiedPush";
import { readPushState } from "@/platform/unifiedPush/index.node";
import { toB64 } from "@/utils/encoding";
import type { Relay } from "../../relay/relay";
import type { Ledger } from "./ledger";
import type { Phone } from "./phone";
import type { Relays } from "./relays";
import { until } from "./until";

const FIRST_PROFILE = "self";
const DISTRIBUTOR = "io.heckel.ntfy";
/** So far ahead its mailboxes wake a phone. */
const WAKING_DAYS = 7;
const DAY_MS = 86_400_000;
const BINDING_LIMIT_MS = 3_000;
const TIMER_S = 30;
/** Nobody has another phone or storage sooner. */
const SETTING_UP_MS = 40_000;
/** For what follows from a touch and isn't waited for on screen. */
const STORING_MS = 100;
/** Of the phones' time, for a text whose relay can't wake the phone by itself. */
const WAKING_MS = 3 * 60_000;
const STEP_MS = 10_000;
/** Whoever lacks a text asks for it when nothing has come for so long. */
const ASKING_MS = 10_000;
/** Of real time. */
const ANSWERING_MS = 1_000;

/** A profile that nobody opens. */
interface ClosedProfile {
  slotId: string;
  orvelId: string;
  /** The only one who knows it. */
  friend: Owner;
  texts: number;
}

/** Days may pass in the middle of it, and what the phone waits for then times out. */
const insist = (work: () => Promise<unknown>) => until(() => work().then(() => true));

/** Somebody with friends, who loses phones, closes them for days, and restores old backups. */
export class Owner {
  readonly friends = new Set<Owner>();
  /** Those whose codes have to be read, for the first time or again. */
  readonly toAdd = new Set<Owner>();
  /** As it was shown last. */
  private code = "";
  /** From which this phone's mailboxes come. */
  private root = "";
  private backup: BackupEnvelope | null = null;
  /**
   * Friends of whom it names no mailbox that they still have: they hadn't answered yet, or have a new
   * phone since then.
   */
  private readonly outOfReach = new Set<Owner>();
  private copy: string | null = null;
  /** The name went back with the storage, of which friends hear with the next text. */
  hasFormerName = false;
  /** Those of whom the copy knows only the mailboxes of a lost phone. */
  private readonly outOfReachOfCopy = new Set<Owner>();
  private closed: ClosedProfile | null = null;
  private clockBackMs = 0;

  constructor(
    readonly name: string,
    readonly phone: Phone,
    private readonly relays: Relays,
    private readonly ledger: Ledger,
    readonly home: Relay,
  ) {}

  /** What each new phone gets besides the identity: a second profile, and something that wakes it. */
  async setUp(): Promise<void> {
    const { app } = this.phone;
    await app.preferences.set("readReceipts", true);
    await app.profiles.createProfile("Work", "#3b82f6");
    await app.installDistributors(DISTRIBUTOR);
    await app.unifiedPushChoice.chooseDistributor(DISTRIBUTOR, String);
    this.code = await app.ownCode();
    this.root = await app.mailbox.getOwnMailboxRootB64();
  }

  /** Each adds the other as soon as they look at their phones. */
  meet(friend: Owner): void {
    this.friends.add(friend);
    friend.friends.add(this);
    this.meetAgain(friend);
  }

  private meetAgain(friend: Owner): void {
    this.toAdd.add(friend);
    friend.toAdd.add(this);
  }

  /** Those of whom it knows no mailbox that they still have. */
  async unreachable(): Promise<Owner[]> {
    const { mailbox } = this.phone.app;
    const friends: Owner[] = [];
    for (const friend of this.friends) {
      const root = await mailbox.getContactMailboxRoot(friend.phone.orvelId);
      const isKnown = root !== null && toB64(root) === friend.root;
      if (!isKnown) friends.push(friend);
    }
    return friends;
  }

  /** The phone is in its owner's hand, with a network and in the first profile. */
  async open(): Promise<void> {
    const { phone } = this;
    await phone.restore();
    await phone.start();
    await until(() => phone.app.identity.hydrated()); // a push may have started it just now
    await phone.foreground();
    await this.returnToFirstProfile();
    for (const friend of this.toAdd) {
      this.toAdd.delete(friend); // first, as it may have another phone a moment later
      try {
        await phone.app.scanCode(friend.code);
      } catch (error) {
        this.toAdd.add(friend);
        throw error;
      }
      await pause(STORING_MS);
    }
  }

  async returnToFirstProfile(): Promise<void> {
    const { identity, profiles } = this.phone.app;
    await until(async () => {
      await profiles.switchProfile(FIRST_PROFILE);
      if ((await identity.activeSlotId()) !== FIRST_PROFILE) return false;
      if (await identity.identity()) return true;
      await identity.hydrate(); // it couldn't be read, and the app offers to try again
      return false;
    });
  }

  /** Counts from the right time: 0 sets the clock right again. */
  async putClockBack(ms: number): Promise<void> {
    await this.phone.setClock(this.clockBackMs - ms);
    this.clockBackMs = ms;
  }

  /** Nothing wakes the phone while these days pass; only its owner turns it on again. */
  async beOff(pass: () => Promise<unknown>): Promise<void> {
    await this.phone.cut(); // or a push could start it
    await this.phone.stop();
    await pass();
    await this.open();
  }

  /** From now on texts to this friend disappear after a while; or no longer. */
  async changeTimer({ phone: { orvelId } }: Owner): Promise<void> {
    const { getEphemeralTimer, setChatEphemeralTimer } = this.phone.app.messages;
    const isOn = (await getEphemeralTimer(orvelId)) > 0;
    await setChatEphemeralTimer(orvelId, isOn ? 0 : TIMER_S);
  }

  /** A further profile, which stays closed from now on. */
  async leaveProfile(friend: Owner): Promise<void> {
    const { app } = this.phone;
    const { slotId, orvelId } = await app.profiles.createProfile("Family", "#3b82f6");
    await app.profiles.switchProfile(slotId);
    await this.phone.isOnline();
    await friend.phone.scan(this.phone);
    await this.returnToFirstProfile();
    this.closed = { slotId, orvelId, friend, texts: 0 };
  }

  /** Fails when that isn't possible now. */
  async writeToClosedProfile(): Promise<void> {
    if (!this.closed) return;
    const { friend, orvelId } = this.closed;
    await friend.phone.app.write(orvelId, `are you there? ${++this.closed.texts}`);
  }

  /** Opens it. What its friend's phone shows as sent must be there, once another text has come. */
  async faultsOfClosedProfile(): Promise<string[]> {
    if (!this.closed) return [];
    await this.writeToClosedProfile().catch(() => {}); // then it isn't sent
    const { slotId, orvelId, friend } = this.closed;
    const { app } = this.phone;
    const written = await friend.phone.app.db.loadMessagesByChat(orvelId);
    const sent = written.filter(({ deliveryStatus }) =>
      ["sent", "delivered", "read"].includes(deliveryStatus ?? ""),
    );
    await app.profiles.switchProfile(slotId);
    const missing = async () => {
      const arrived = await app.texts(friend.phone.orvelId);
      return sent.map(({ body }) => body).filter((body) => !arrived.includes(body));
    };
    await until(async () => {
      if ((await missing()).length === 0) return true;
      await app.contacts.acceptContact(friend.phone.orvelId); // strangers aren't asked for what is lost
      await pause(ANSWERING_MS);
      await this.relays.jump(ASKING_MS);
      return false;
    }).catch(() => {});
    const faults = (await missing()).map((body) => `never arrived in a closed profile: ${body}`);
    await this.returnToFirstProfile();
    return faults;
  }

  async backUp(): Promise<void> {
    await this.open();
    await this.keep(this.outOfReach, async () => {
      this.backup = await this.phone.app.backUp();
    });
  }

  /** `make` makes a backup or a copy, for which the set is then right. */
  private async keep(outOfReach: Set<Owner>, make: () => Promise<void>): Promise<void> {
    const before = [...outOfReach];
    outOfReach.clear(); // whoever comes from now on has a new phone, and stays
    try {
      const unreachable = await this.unreachable();
      await make();
      for (const friend of unreachable) outOfReach.add(friend);
    } catch (error) {
      for (const friend of before) outOfReach.add(friend);
      throw error;
    }
  }

  /** Whom the backup doesn't know is added again, as the new phone asks for. */
  async replacePhone(): Promise<void> {
    const { phone, home, backup } = this;
    if (!backup) throw new Error("no backup");
    await this.ledger.lose(phone, async () => {
      phone.changeStorage();
      await this.relays.jump(SETTING_UP_MS);
      await phone.restore();
      await phone.start();
      if (home.onion !== OFFICIAL_ONION) {
        const relay = { relay: { onion: home.onion }, since: Date.now(), previous: null };
        await insist(() => phone.app.homeRelay.setHomeRelay(relay));
      }
      await insist(() => phone.app.restore(backup));
    });
    this.closed = null; // no backup was made of it
    await insist(() => this.setUp());
    for (const friend of this.friends) {
      friend.outOfReach.add(this);
      friend.outOfReachOfCopy.add(this);
      const isKnown = await phone.app.contacts.get(friend.phone.orvelId);
      // A new phone greets by name, which leads to no other relay.
      const hears = friend.home === home || !this.outOfReach.has(friend);
      if (!isKnown || !hears) this.meetAgain(friend);
    }
    await insist(() => this.copyStorage()); // the copy before was the lost phone's
  }

  async copyStorage(): Promise<void> {
    await this.open();
    await this.keep(this.outOfReachOfCopy, async () => {
      await this.phone.cut(); // or a push could start it
      await this.phone.stop();
      this.copy = this.phone.copyStorage();
    });
    await this.open();
  }

  async putStorageBack(): Promise<void> {
    const { phone, copy } = this;
    if (!copy) throw new Error("no copy");
    await this.ledger.lose(phone, async () => {
      phone.changeStorage(copy);
      await this.relays.jump(SETTING_UP_MS);
      await phone.start();
      await insist(() => this.returnToFirstProfile());
    });
    this.hasFormerName = true;
    for (const friend of this.outOfReachOfCopy) this.meetAgain(friend);
    await this.open();
  }

  /**
   * Closes the app. Gives whether a text of this friend has to wake it: the relay then knows how, and the
   * friend in which mailbox.
   */
  async close(friend: Owner): Promise<boolean> {
    await this.open();
    await friend.open();
    const { phone } = this;
    const { mailbox } = friend.phone.app;
    const lastDay = Math.floor((Date.now() + this.relays.aheadMs) / DAY_MS) + WAKING_DAYS;
    const lastNames = (await phone.app.mailbox.getOwnMailboxesForEpochs([lastDay]))
      .slice(0, (await phone.app.isToldRootInUse()) ? 2 : 1)
      .map(({ mailboxIdB64 }) => instanceFor(mailboxIdB64));
    const isBound = () => lastNames.every((name) => name in readPushState(phone.folder).instances);
    const isKnown = async () => {
      const known = await mailbox.getContactMailboxRoot(phone.orvelId);
      const own = await phone.app.mailbox.getOwnMailboxRoot();
      if (known === null || !Buffer.from(own).equals(known)) return false;
      // The list of them may have run out while one of the two was off for weeks.
      const last = await mailbox.getContactCurrentMailboxId(phone.orvelId, lastDay * DAY_MS);
      return last !== null;
    };
    await until(async () => {
      if (await phone.app.isMailboxAuthed()) return true;
      await this.relays.jump(STEP_MS); // after many failures the app waits for minutes
      return pause(200, false);
    });
    const isReady = await until(isKnown, BINDING_LIMIT_MS).catch(() => false);
    await until(isBound, BINDING_LIMIT_MS).catch(() => {}); // then it is woken on some days only
    await pause(100); // the relay is being told
    await phone.stop();
    return isReady;
  }
}

/** Time passes until they all have been woken. Gives those who still sleep. */
export async function untilWoken(relays: Relays, sleepers: readonly Owner[]): Promise<Owner[]> {
  const asleep = () => sleepers.filter(({ phone }) => !phone.isOn);
  for (let waitedMs = 0; asleep().length > 0 && waitedMs < WAKING_MS; waitedMs += STEP_MS) {
    await pause(200);
    await relays.jump(STEP_MS);
  }
  return asleep();
}
