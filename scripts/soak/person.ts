/*
 * Plays one person of a long test run, whose phone writes to friends and groups while random
 * things happen to it. After start has set the phone up, live draws one happening after another
 * and waits for each, but texts are sent in the background and gathered in a set, which comeToRest
 * waits for at the end. What happens is noted in the story, and chats that restart finds in
 * another order are added to the faults. All people of a run share one World, while each draws
 * from the random function it was given.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Relay } from "../../relay/relay";
import type { Ledger } from "../../test/phones/ledger";
import type { Mallory } from "../../test/phones/mallory";
import { Owner } from "../../test/phones/owner";
import { type PhoneOptions, startPhone } from "../../test/phones/phone";
import type { Relays } from "../../test/phones/relays";
import { orderFault } from "./histories";

/** People don't write faster. */
const TYPING_MS = 100;
/**
 * Of real time, not of the phones' time.
 */
const MAX_SLEEP_MS = 15_000;
const HOUR_MS = 3_600_000;

interface Group {
  id: string;
  members: readonly Person[];
}

export interface World {
  relays: Relays;
  ledger: Ledger;
  mallory: Mallory;
  /** When many days are about to pass: ends with them. */
  weeks: Promise<void> | null;
  /** Whether something of that name may happen. */
  isChosen(name: string): boolean;
}

/** Somebody with a phone to whom things happen. */
export class Person extends Owner {
  /**
   * Filled from outside, once the group has arrived on this phone. Empty for people who are in
   * none.
   */
  readonly groups: Group[] = [];
  readonly story: string[] = [];
  readonly faults: string[] = [];
  private hasSeenWeeks = false;
  /**
   * Texts still being sent. Each removes itself when it ends, whether it worked or not.
   */
  private readonly writing = new Set<Promise<unknown>>();

  private constructor(
    name: string,
    phone: Owner["phone"],
    private readonly world: World,
    home: Relay,
    private readonly random: () => number,
  ) {
    super(name, phone, world.relays, world.ledger, home);
  }

  static async start(
    name: string,
    world: World,
    home: Relay,
    options: PhoneOptions,
    random: () => number,
  ): Promise<Person> {
    const { relays } = world;
    // The official relay is passed as undefined, any other as the phone's own.
    const own = home === relays.official ? undefined : home;
    const phone = await startPhone({ ...options, relays, home: own, name, hasSlowStorage: true });
    const person = new Person(name, phone, world, home, random);
    await person.setUp();
    return person;
  }

  async live(isOver: () => boolean): Promise<void> {
    // The weights add up to 98, so with everything chosen about 60 of 98 turns are for writing. If
    // just "sleep" is chosen, 60 + 3 entries are left and it comes up in 3 of 63.
    const happenings: [weight: number, name: string, run: () => Promise<unknown>][] = [
      [60, "write", () => this.write()],
      [8, "open a chat", () => this.phone.app.openChat(this.oneFriend().phone.orvelId)],
      [3, "restart", () => this.restart("restart")],
      [3, "kill", () => this.restart("kill")],
      [4, "lose the network", () => this.beWithout("cut", "restore")],
      [4, "leave the app", () => this.beWithout("background", "foreground")],
      [3, "switch the profile", () => this.visitOtherProfile()],
      [2, "change a timer", () => this.changeTimer(this.oneFriend())],
      [3, "sleep", () => this.sleep()],
      [2, "write to a closed profile", () => this.writeToClosedProfile().catch(() => {})],
      [1, "set the clock", () => this.putClockBack(Math.floor(this.random() * 8) * HOUR_MS)],
      [1, "pass on", () => this.meetMallory(this.oneFriend())],
      [1, "back up", () => this.backUp()],
      [1, "get a new phone", () => this.replacePhone()],
      [1, "copy the storage", () => this.copyStorage()],
      [1, "get an older storage", () => this.putStorageBack()],
    ];
    // Writing stays whatever is chosen, so the list can't be empty. Each entry is repeated as
    // often as its weight says, which makes an even draw a weighted one.
    const all = happenings
      .filter(([, name]) => name === "write" || this.world.isChosen(name))
      .flatMap(([weight, ...rest]) => Array<typeof rest>(weight).fill(rest));
    // Asked between two turns: a happening that has begun is carried through.
    while (!isOver()) {
      await pause(this.random() * 3000);
      if (this.toAdd.size > 0) await this.open().catch((error: unknown) => this.forgive(error));
      await this.beOffForWeeks().catch((error: unknown) => this.forgive(error));
      const [name, run] = all[Math.floor(this.random() * all.length)] ?? ["", async () => {}];
      this.note(name);
      await run().catch((error: unknown) => this.forgive(error));
    }
  }

  /** The phone may have slept for days in the middle of something. Its owner sees that, and goes on. */
  private forgive(error: unknown): void {
    // Anything but a timeout is thrown on, and ends live and with it the whole run.
    if (!/timed out|timeout/i.test(String(error))) throw error;
    this.note(String(error));
  }

  /** Now everything works, and goes on working. */
  async comeToRest(): Promise<void> {
    await this.open();
    // Nothing is added to the set any more, as live is over by now. The phone is opened first,
    // since texts may be waiting for it.
    await Promise.all(this.writing);
  }

  async noteUnreachable(): Promise<void> {
    for (const { name } of await this.unreachable()) this.note(`knows no mailbox of ${name}`);
  }

  /** No chat may change its order by it. */
  async restart(how: "restart" | "kill"): Promise<void> {
    // Read while the phone still runs, to have something to compare with after its start.
    const before = await this.phone.app.messages.byChat();
    if (how === "kill") await this.phone.kill();
    else await this.phone.stop();
    await this.phone.start();
    const after = this.phone.app.messages;
    for (const { name, phone } of this.friends) {
      const { orvelId } = phone;
      // Compares just the messages that are in both lists. Before a, b, c and after b, a, d gives
      // "b | a in place of a | b"; the missing c is no fault here.
      const fault = orderFault(before[orvelId] ?? [], await after.loadChat(orvelId));
      if (!fault) continue;
      this.note(`${how} changes the order: ${fault}`);
      this.faults.push(`${this.name}'s chat with ${name} changes its order at a ${how}: ${fault}`);
    }
  }

  private note(what: string): void {
    // Cuts the time of day out of the ISO form, such as 07:08:09.123, in UTC.
    this.story.push(`${new Date().toISOString().slice(11, 23)} ${this.name}: ${what}`);
  }

  /**
   * An empty list gives undefined, in spite of the type. With three entries, a draw of 0.5 takes
   * the second.
   */
  private oneOf<T>(list: Iterable<T>): T {
    const all = [...list];
    return all[Math.floor(this.random() * all.length)] as T;
  }

  private oneFriend(): Owner {
    return this.oneOf(this.friends);
  }

  private async write(): Promise<void> {
    const friend = this.oneFriend();
    // Whoever has no group gets undefined from oneOf, and writes to the friend instead.
    const group = this.random() < 0.15 ? this.oneOf(this.groups) : undefined;
    // Up to four texts in a row: a draw of 0.3 makes two.
    for (let left = Math.ceil(this.random() * 4); left > 0; left--) {
      const sending = group ? this.writeTo(group) : this.writeToFriend(friend);
      // Not awaited, so that the next text may start while this one is still on its way. The
      // callback runs later, when the variable has its value.
      const writing = sending.finally(() => this.writing.delete(writing));
      this.writing.add(writing);
      await pause(TYPING_MS + this.random() * 400);
    }
  }

  /** A friend at any moment, also while this phone is being replaced. */
  async writeToFriend(friend: Owner): Promise<void> {
    const { ledger } = this.world;
    const text = `${this.name} to ${friend.name}, ${ledger.size}`;
    this.note(text);
    const failure = await ledger.write(this.phone, friend.phone, text);
    // Goes into the story and not into the faults: the ledger tries failed texts again while the
    // run settles, and says then what is still wrong.
    if (failure) this.note(`${text}: ${failure}`);
  }

  /** Members on another relay who are no contacts get nothing. */
  private async writeTo({ id, members }: Group): Promise<void> {
    const { ledger } = this.world;
    const text = `${this.name} to all, ${ledger.size}`;
    this.note(text);
    const readers = members.filter((one) => one !== this && this.canReach(one));
    const phones = readers.map(({ phone }) => phone);
    const failure = await ledger.writeToGroup(this.phone, phones, id, text);
    if (failure) this.note(`${text}: ${failure}`);
  }

  /**
   * With 20 people, P0 makes a group of P1, P3 and P7. P3 and P7 start on different relays and
   * haven't met, so P7 isn't expected to get what P3 writes there.
   */
  private canReach(member: Person): boolean {
    return member.home === this.home || this.friends.has(member);
  }

  /** Nothing names the last text in a chat. */
  async writeToAll(): Promise<void> {
    for (const friend of this.friends) await this.writeToFriend(friend);
    for (const group of this.groups) await this.writeTo(group);
  }

  private async meetMallory(friend: Owner): Promise<void> {
    await this.open();
    const { mallory } = this.world;
    await mallory.choose(this, friend, this.random() < 0.5).catch(() => {}); // the friend may be off
  }

  /** As some do while they pass. */
  private async beOffForWeeks(): Promise<void> {
    const { weeks } = this.world;
    if (!weeks || this.hasSeenWeeks || !this.world.isChosen("weeks")) return;
    // Set before the draw, so that each person decides once. Otherwise live would ask again at
    // every turn, and nearly everybody would be off in the end.
    this.hasSeenWeeks = true;
    if (this.random() < 0.7) return;
    this.note("off for weeks");
    await this.beOff(() => weeks);
  }

  /**
   * The two names must belong together: "cut" with "restore", "background" with "foreground".
   */
  private async beWithout(
    leave: "cut" | "background",
    comeBack: "restore" | "foreground",
  ): Promise<void> {
    await this.phone[leave]();
    // Half of those without a network write all the same; these texts have to arrive later.
    if (leave === "cut" && this.random() < 0.5) await this.write();
    await pause(this.random() * 8000);
    await this.phone[comeBack]();
  }

  /** Until somebody writes, or the night is over. */
  private async sleep(): Promise<void> {
    await this.phone.stop();
    const end = Date.now() + this.random() * MAX_SLEEP_MS;
    // The phone can be switched on from elsewhere, which is what this looks for ten times a
    // second.
    while (!this.phone.isOn && Date.now() < end) await pause(100);
    this.note(this.phone.isOn ? "woken" : "slept well");
    await this.open();
  }

  private async visitOtherProfile(): Promise<void> {
    const { identity, profiles } = this.phone.app;
    const [, second = ""] = await identity.slotsList();
    // Caught right here, because returning in the middle may make the switch fail while nobody is
    // waiting for it yet.
    const leaving = profiles.switchProfile(second).catch(() => {});
    await Promise.race([leaving, pause(this.random() * 300)]);
    if (this.random() < 0.5) await this.returnToFirstProfile(); // in the middle of it
    // The switch must be over before the last return, or it could still end in the second profile
    // after it.
    await leaving;
    await pause(this.random() * 2000);
    await this.returnToFirstProfile();
  }
}
