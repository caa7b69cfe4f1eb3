import { setTimeout as pause } from "node:timers/promises";
import { type Phone, type PhoneOptions, startPhone } from "../../test/phones/phone";
import { until } from "../../test/phones/until";
import { orderFault } from "./histories";

const FIRST_PROFILE = "self";
/** People don't write faster. */
const TYPING_MS = 100;

/** Somebody with a phone to whom things happen. */
export class Person {
  readonly friends: Person[] = [];
  /** To each friend, the texts that must be in the chat: nothing had ended the app before they were. */
  readonly written = new Map<Person, string[]>();
  readonly story: string[] = [];
  readonly faults: string[] = [];
  texts = 0;
  private readonly writing = new Set<Promise<unknown>>();

  private constructor(
    readonly name: string,
    readonly phone: Phone,
    private readonly random: () => number,
  ) {}

  static async start(name: string, options: PhoneOptions, random: () => number): Promise<Person> {
    const phone = await startPhone({ ...options, name, hasSlowStorage: true });
    await phone.app.profiles.createProfile("Work", "#3b82f6");
    return new Person(name, phone, random);
  }

  get orvelId(): string {
    return this.phone.orvelId;
  }

  async meet(friend: Person): Promise<void> {
    await this.phone.scan(friend.phone);
    await friend.phone.scan(this.phone);
    this.friends.push(friend);
    friend.friends.push(this);
  }

  async live(isOver: () => boolean): Promise<void> {
    const happenings: [weight: number, name: string, run: () => Promise<unknown>][] = [
      [60, "write", () => this.write()],
      [8, "open a chat", () => this.phone.app.openChat(this.oneFriend().orvelId)],
      [3, "restart", () => this.restart("restart")],
      [3, "kill", () => this.restart("kill")],
      [4, "lose the network", () => this.beWithout("cut", "restore")],
      [4, "leave the app", () => this.beWithout("background", "foreground")],
      [3, "switch the profile", () => this.visitOtherProfile()],
    ];
    const all = happenings.flatMap(([weight, ...rest]) => Array<typeof rest>(weight).fill(rest));
    while (!isOver()) {
      await pause(this.random() * 3000);
      const [name, run] = all[Math.floor(this.random() * all.length)] ?? ["", async () => {}];
      this.note(name);
      await run();
    }
  }

  /** Now everything works, and goes on working. */
  async comeToRest(): Promise<void> {
    await this.phone.restore();
    await this.returnToFirstProfile();
    await Promise.all(this.writing);
  }

  /** No chat may change its order by it. */
  async restart(how: "restart" | "kill"): Promise<void> {
    const before = await this.phone.app.messages.byChat();
    if (how === "kill") await this.phone.kill();
    else await this.phone.stop();
    await this.phone.start();
    const after = this.phone.app.messages;
    for (const { name, orvelId } of this.friends) {
      const fault = orderFault(before[orvelId] ?? [], await after.loadChat(orvelId));
      if (!fault) continue;
      this.note(`${how} changes the order: ${fault}`);
      this.faults.push(`${this.name}'s chat with ${name} changes its order at a ${how}: ${fault}`);
    }
  }

  private note(what: string): void {
    this.story.push(`${new Date().toISOString().slice(11, 23)} ${this.name}: ${what}`);
  }

  private oneFriend(): Person {
    return this.friends[Math.floor(this.random() * this.friends.length)] as Person;
  }

  private async write(): Promise<void> {
    const friend = this.oneFriend();
    for (let left = Math.ceil(this.random() * 4); left > 0; left--) {
      const text = `${this.name} to ${friend.name}, ${++this.texts}`;
      this.note(text);
      const sending = this.send(friend, text).finally(() => this.writing.delete(sending));
      this.writing.add(sending);
      await pause(TYPING_MS + this.random() * 400);
    }
  }

  /** A refusal is no fault: the text waits and goes later. */
  private async send(friend: Person, text: string): Promise<void> {
    const { app } = this.phone;
    const failure = await app.write(friend.orvelId, text).then(
      () => "",
      (error: unknown) => String(error),
    );
    if (failure) this.note(`${text}: ${failure}`);
    if (/phone is off|profile|no contact/i.test(failure)) return;
    this.written.set(friend, [...(this.written.get(friend) ?? []), text]);
  }

  private async beWithout(
    leave: "cut" | "background",
    comeBack: "restore" | "foreground",
  ): Promise<void> {
    await this.phone[leave]();
    if (leave === "cut" && this.random() < 0.5) await this.write();
    await pause(this.random() * 8000);
    await this.phone[comeBack]();
  }

  private async visitOtherProfile(): Promise<void> {
    const { identity, profiles } = this.phone.app;
    const [, second = ""] = await identity.slotsList();
    const leaving = profiles.switchProfile(second).catch(() => {});
    await Promise.race([leaving, pause(this.random() * 300)]);
    if (this.random() < 0.5) await this.returnToFirstProfile(); // in the middle of it
    await leaving;
    await pause(this.random() * 2000);
    await this.returnToFirstProfile();
  }

  private async returnToFirstProfile(): Promise<void> {
    const { identity, profiles } = this.phone.app;
    await until(async () => {
      await profiles.switchProfile(FIRST_PROFILE);
      return (await identity.activeSlotId()) === FIRST_PROFILE;
    });
  }
}
