import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import type { BackupEnvelope } from "@/crypto/backup";
import { groupMessageId } from "@/socket/groups/payload";
import { fromB64, toB64 } from "@/utils/encoding";
import type { Relay } from "../../relay/relay";
import { pictureOf } from "../pictureOf";
import { passUntil } from "./byName";
import { type Phone, startPhone } from "./phone";
import { randomFrom } from "./randomFrom";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/**
 * Those who may change a group do so, also two at once, while phones are off, restart, lose what they
 * send, and get their mail late and twice. At times all members may change its name and picture. In most
 * groups somebody is on another relay, and can't reach all the others: then the owner passes on what
 * changes. Every fourth group is a large one. Half of them have trouble: somebody changes the group without
 * knowing whether the owner still allows it, lost phones go on with an older backup, people block each other,
 * and an admin and a plain member with a modified app tell single phones what isn't so. In the end these two
 * are removed, and all who are out try to learn what the group has become.
 * GROUP_SEED=<seed> repeats a run, GROUP_RUNS=<number> makes so many, GROUP_STEPS=<number> makes them
 * longer.
 */

const { GROUP_SEED, GROUP_RUNS = "2", GROUP_STEPS = "40" } = process.env;
const firstSeed = Number(GROUP_SEED ?? Math.floor(Math.random() * 1e9));
const seeds = Array.from({ length: Number(GROUP_RUNS) }, (_, i) => firstSeed + i);

const NAMES = ["Owner", "Admin", "Second admin", "Moderator", "Ben"] as const;
const SIGNERS = NAMES.slice(0, 4);
const MEMBERS = ["Carla", "Dora", "Emil"] as const;
/** They are in the group at one time, and out of it at another. */
const GUESTS = ["Frida", "Gus"] as const;
/** The one with the modified app. */
const LIAR = "Mallory";
/** Has one too, and no role. */
const PLAIN_LIAR = "Emil";
/** Joins once all others agree. */
const NEWCOMER = "Eve";
const META = { body: "[group:meta]" };
/** Nobody outside is answered more than three times within ten minutes. */
const LATER_MS = 11 * 60_000;
const MORE_MEMBERS = 56;
const SEND_EVENTS = ["envelope:mb", "envelope", "envelope:v2"] as const;
const ICONS = ["\u{1F525}", "\u{1F451}"];
const ALPHABET = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";

/** Somebody whom no relay knows: only the lists tell of them. */
function ghost(number: number): string {
  const letter = ALPHABET[number % ALPHABET.length] ?? "0";
  return `GH${ALPHABET[Math.floor(number / ALPHABET.length)]}-000${letter}-0000`;
}

/** With trouble no guest: a backup doesn't say how contacts on the official relay are reached from there. */
function nameOnOtherRelay(seed: number, hasTrouble: boolean): string | undefined {
  return hasTrouble ? "Second admin" : [undefined, "Gus", "Second admin"][seed % 3];
}

async function startGroup(
  relays: Relays,
  ghosts: readonly string[],
  hasTrouble: boolean,
  farName: string | undefined,
) {
  const names = [...NAMES, ...MEMBERS, ...GUESTS, ...(hasTrouble ? [LIAR] : [])];
  const homeOf = (name: string): Relay | undefined =>
    name === farName ? relays.selfHosted : undefined;
  const phones = await Promise.all(
    names.map((name) => startPhone({ relays, name, home: homeOf(name) })),
  );
  const [owner, admin, second, moderator, ...others] = phones as [
    ...[Phone, Phone, Phone, Phone],
    ...Phone[],
  ];
  const rest = [admin, second, moderator, ...others];
  for (const phone of rest) await owner.scan(phone);
  await admin.scan(second);
  const liar = hasTrouble ? phones.at(-1) : undefined;
  for (const phone of phones) if (liar && phone !== liar) await liar.scan(phone);
  const members = [...rest.map(({ orvelId }) => orvelId), ...ghosts];
  const groupId = await owner.app.makeGroup("Friends", members);
  const admins = [admin, second, ...(liar ? [liar] : [])];
  for (const { orvelId } of admins) {
    await owner.app.groups.setMemberRole(groupId, orvelId, "admin");
  }
  await owner.app.groups.setMemberRole(groupId, moderator.orvelId, "mod");
  for (const { app } of rest) {
    await until(async () => {
      const group = await app.db.getGroup(groupId);
      return group?.admins?.length === admins.length && group.moderators?.length === 1;
    });
  }
  return { names, phones, groupId };
}

interface List {
  counts: { people: Record<string, number> };
}

/** What must be the same on all phones. Null where the group is gone, or its user out of it. */
async function stateOf({ app }: Phone, groupId: string) {
  const group = await app.db.getGroup(groupId);
  if (!group || group.removed) return null;
  const { name, members, admins = [], moderators = [], permissions, avatarImage = "" } = group;
  const isFile = avatarImage.startsWith("file:");
  return {
    name,
    members: members.toSorted(),
    roles: [admins.toSorted(), moderators.toSorted(), permissions],
    picture: isFile ? toB64(await app.files.readBytes(avatarImage)) : avatarImage,
  };
}

test.each(seeds)(
  "all phones end with the same group (seed %i)",
  async (seed) => {
    const relays = await startRelays();
    const random = randomFrom(seed);
    const hasTrouble = seed % 4 >= 2;
    const isLarge = seed % 4 === 1 || seed % 16 === 2;
    const ghosts = Array.from({ length: isLarge ? MORE_MEMBERS : 0 }, (_, i) => ghost(i));
    const farName = nameOnOtherRelay(seed, hasTrouble);
    const { names, phones, groupId } = await startGroup(relays, ghosts, hasTrouble, farName);
    const phoneOf = (name: string) => phones[names.indexOf(name)] as Phone;
    const guestIds = GUESTS.map((name) => phoneOf(name).orvelId);
    const backups = new Map<string, BackupEnvelope>();
    /** With everybody still in the group. */
    const firstBackups = new Map<string, BackupEnvelope>();
    const asking = new Set<Phone>();
    const story: string[] = [];
    const added: string[] = [];
    const withheld: { guest: string; writer: string; bubbleId: string }[] = [];
    const removed = new Set<string>();
    let changedNames = 0;
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
    const membersAt = async ({ app }: Phone) => (await app.db.getGroup(groupId))?.members ?? [];
    /** Whether that phone has it from Mallory that somebody is in the group, or out of it. */
    const hasLiarsWord = async ({ app }: Phone, orvelId: string) => {
      const { counts } = (await app.db.getGroup(groupId)) ?? {};
      return hasTrouble && counts?.changedBy?.[orvelId] === phoneOf(LIAR).orvelId;
    };

    async function add({ app }: Phone): Promise<void> {
      const id = ghost(100 + added.length);
      added.push(id);
      await app.groups.addMember(groupId, id);
    }

    async function remove(phone: Phone): Promise<void> {
      const members = await membersAt(phone);
      const id = pick(added.filter((one) => members.includes(one)));
      if (!id || phone === phoneOf("Moderator")) return; // who may not
      removed.add(id);
      await phone.app.groups.removeMember(groupId, id);
    }

    async function setPicture({ app }: Phone, picture: string): Promise<void> {
      const uri = `${await app.files.documentDirectory()}picked.png`;
      await app.files.writeBytes(uri, fromB64(picture.slice(picture.indexOf(",") + 1)));
      await app.groups.updateGroupAvatar(groupId, uri);
    }

    async function changePicture(phone: Phone): Promise<void> {
      if (random() >= 0.3) return setPicture(phone, pictureOf(10 + Math.floor(random() * 100), 10));
      await phone.app.groups.updateGroupAvatar(groupId, pick([...ICONS, null]));
    }

    /** By somebody who may have lost the right to it without knowing. */
    async function moveGuest(phone: Phone): Promise<void> {
      const orvelId = pick(guestIds);
      const { addMember, removeMember } = phone.app.groups;
      const isIn = (await membersAt(phone)).includes(orvelId);
      await (isIn ? removeMember : addMember)(groupId, orvelId);
    }

    /** One admin removes whom the other has just added, and the owner hears of that first. */
    async function undoWithoutOwner(): Promise<void> {
      const [owner, admin, second] = [phoneOf("Owner"), phoneOf("Admin"), phoneOf("Second admin")];
      const guest = phoneOf(pick(GUESTS));
      /** Not for long: they may have other news, or none. */
      const hears = async (phone: Phone, isIn: boolean) => {
        for (let i = 0; i < 50; i++) {
          if ((await membersAt(phone)).includes(guest.orvelId) === isIn) return;
          await pause(100);
        }
      };
      for (const phone of [owner, admin, second]) await phone.restore();
      await owner.app.groups.removeMember(groupId, guest.orvelId);
      await hears(admin, false);
      await owner.cut();
      relays.official.spoil("envelope:mb", { dropped: true, times: 99 }); // all that goes to the owner
      await admin.app.groups.addMember(groupId, guest.orvelId);
      await hears(second, true);
      if (random() < 0.7) await hears(guest, true); // else that comes after the removal
      await admin.cut();
      relays.official.spoil("envelope:mb", {});
      await second.app.groups.removeMember(groupId, guest.orvelId);
      await owner.restore();
    }

    const changeRole = () => {
      const { orvelId } = phoneOf("Ben");
      return phoneOf("Owner").app.groups.setMemberRole(
        groupId,
        orvelId,
        pick(["admin", "mod", "member"]),
      );
    };

    const dismiss = () =>
      phoneOf("Owner").app.groups.setMemberRole(groupId, phoneOf(LIAR).orvelId, "member");

    /** While all members may change name and picture, what one has told single phones lasts until they are out. */
    async function endLies(): Promise<void> {
      const { db, groups } = phoneOf("Owner").app;
      const { permissions } = (await db.getGroup(groupId)) ?? {};
      if (permissions?.whoCanEditInfo !== "everyone") await dismiss();
      else await groups.removeMember(groupId, phoneOf(LIAR).orvelId);
      await groups.removeMember(groupId, phoneOf(PLAIN_LIAR).orvelId);
    }

    const turnSwitch = () =>
      phoneOf("Owner").app.groups.setGroupPermission(groupId, {
        whoCanEditInfo: pick(["admins", "everyone"]),
      });

    /** Also after the switch was turned, as long as they haven't heard. */
    async function letMemberChange(): Promise<void> {
      const phone = phoneOf(pick(MEMBERS));
      if (random() < 0.3) await changePicture(phone);
      else await phone.app.groups.renameGroup(groupId, `Ours ${++changedNames % 7}`);
    }

    /** Tells one phone alone of a change, as an admin may make it. */
    async function lie(liar: string): Promise<void> {
      const { app } = phoneOf(liar);
      const group = await app.db.getGroup(groupId);
      const victim = phoneOf(pick(names.filter((name) => name !== liar)));
      if (!group) return;
      const { people = {}, info = 0 } = group.counts ?? {};
      const id = pick([
        ...guestIds,
        phoneOf("Carla").orvelId,
        ghost(200 + Math.floor(random() * 9)),
      ]);
      const count = (people[id] ?? 0) + 1 + 2 * Math.floor(random() * 20);
      const others = group.members.filter((member) => member !== id);
      const change = {
        name: random() < 0.5 ? group.name : `Mine ${++changedNames}`,
        members: count % 2 === 1 ? [...others, id] : others,
        counts: { people: { ...people, [id]: count }, info: info + 1 + Math.floor(random() * 5) },
      };
      const payload = await app.groupPayloadOf(groupId, META, change);
      await app.sendPayload(victim.orvelId, payload).catch(() => {});
    }

    async function backUp(name: string): Promise<void> {
      backups.set(name, await phoneOf(name).app.backUp());
    }

    async function restore(name: string, backup: BackupEnvelope): Promise<Phone> {
      await phoneOf(name).stop();
      const phone = await startPhone({ relays });
      await phone.app.overhear();
      phone.orvelId = await phone.app.restore(backup);
      phones[names.indexOf(name)] = phone;
      return phone;
    }

    /** Unless something that it has to tell would be lost with it. */
    async function loseAndRestore(name: string): Promise<void> {
      const backup = backups.get(name);
      const hasToTell = async () => (await phoneOf(name).app.db.countOutboxJobs()) > 0;
      if (backup && name !== farName && !(await hasToTell())) await restore(name, backup);
    }

    async function block({ app }: Phone): Promise<void> {
      const { orvelId } = phoneOf(pick(names));
      const contact = await app.contacts.get(orvelId);
      if (contact) await app.contacts.setBlocked(orvelId, !contact.blocked);
    }

    /**
     * Once both have been online for a minute after a removal, no text of the writer reaches the
     * removed one; unless somebody has added that one again, on one phone alone in Mallory's case.
     */
    async function writeAfterRemoval(writer: string): Promise<void> {
      const [remover, phone] = [phoneOf(pick(["Owner", "Admin"])), phoneOf(writer)];
      const guest = pick(GUESTS);
      const { orvelId } = phoneOf(guest);
      const isIn = async (one: Phone) => (await membersAt(one)).includes(orvelId);
      if (phone === remover || writer === guest || !(await isIn(remover))) return;
      /** The remover may have yet to hear that the writer is out, too. */
      const isWriterIn = async () => (await membersAt(remover)).includes(phone.orvelId);
      if (!(await isWriterIn())) return;
      await remover.restore();
      await phone.restore();
      if (writer === farName) await phoneOf("Owner").restore(); // who passes it on
      await remover.app.groups.removeMember(groupId, orvelId);
      const mayStay = async () => (await isIn(remover)) || (await hasLiarsWord(phone, orvelId));
      await until(async () => !(await isIn(phone)) || !(await isWriterIn()) || (await mayStay()));
      const bubbleId = `without ${guest} ${story.length}`;
      await phone.app.writeToGroup(groupId, "Without you", bubbleId).catch(() => {}); // may be out
      if (!(await isIn(phone))) withheld.push({ guest, writer, bubbleId });
    }

    type Step = [weight: number, name: string, run: (phone: Phone) => unknown];
    const changes: Step[] = [
      [4, "adds", add],
      [3, "removes", remove],
      [3, "renames", ({ app }) => app.groups.renameGroup(groupId, `Name ${++changedNames % 7}`)],
      [3, "changes the picture", changePicture],
      [3, "moves a guest", moveGuest],
    ];
    const anybody = () => pick(names.filter((name) => name !== LIAR));
    const trouble: Step[] = [
      [2, "lets Ben move a guest", () => moveGuest(phoneOf("Ben"))],
      [
        2,
        "lets Ben rename",
        () => phoneOf("Ben").app.groups.renameGroup(groupId, `Ben's ${++changedNames}`),
      ],
      [1, "lets Ben change the picture", () => changePicture(phoneOf("Ben"))],
      [1, "lets Ben go offline", () => phoneOf("Ben").cut()],
      [3, "changes Ben's role", changeRole],
      [16, "lets Mallory lie", () => lie(LIAR)],
      [8, "lets Emil lie", () => lie(PLAIN_LIAR)],
      [1, "dismisses Mallory", dismiss],
      [4, "lets somebody back up", () => backUp(anybody())],
      [12, "lets somebody restore", () => loseAndRestore(anybody())],
      [6, "lets somebody block", () => block(phoneOf(anybody()))],
      [8, "lets somebody write after a removal", () => writeAfterRemoval(anybody())],
    ];
    const others: Step[] = [
      [3, "turns the switch", turnSwitch],
      [6, "lets a member change name or picture", letMemberChange],
      [3, "lets one admin undo what the other does", undoWithoutOwner],
      [2, "lets a guest leave", () => phoneOf(pick(GUESTS)).app.groups.leaveGroup(groupId)],
      [3, "writes", ({ app }) => app.writeToGroup(groupId, "Hello")],
      [3, "is cut off", (phone) => phone.cut()],
      [4, "is back", (phone) => phone.restore()],
      [2, "restarts", (phone) => phone.restart()],
      [2, "is killed", (phone) => phone.kill().then(() => phone.start())],
      [2, "gets mail twice", () => relays.official.deliverTwice()],
      [2, "loses a message", () => relays.official.spoil(pick(SEND_EVENTS), { dropped: true })],
      [2, "loses an answer", () => relays.official.spoil(pick(SEND_EVENTS), { lost: true })],
      [1, "loses the connection", () => relays.official.dropConnections()],
      [2, "waits 20 s", () => relays.jump(20_000)],
    ];
    const weigh = (steps: Step[]) =>
      steps.flatMap(([weight, ...step]) => Array<typeof step>(weight).fill(step));
    const [change, any] = [
      weigh(changes),
      weigh([...changes, ...others, ...(hasTrouble ? trouble : [])]),
    ];

    const firstLiar = hasTrouble ? phoneOf(LIAR) : null;
    const agree = (mayBeMisled: boolean) =>
      until(async () => {
        await pause(200); // the phones are busy
        const group = await stateOf(phoneOf("Owner"), groupId);
        const misled: Phone[] = [];
        for (const phone of phones) {
          if (phone === firstLiar) continue;
          const isIn = group?.members.includes(phone.orvelId);
          const state = await stateOf(phone, groupId);
          if (mayBeMisled && state && !isIn && (await hasLiarsWord(phone, phone.orvelId))) {
            misled.push(phone);
          } else expect(state).toEqual(isIn ? group : null);
        }
        // Where the owner has to undo something, an admin's removal can go with it.
        for (const id of hasTrouble ? [] : added) {
          expect([id, group?.members.includes(id)]).toEqual([id, !removed.has(id)]);
        }
        return misled;
      }, 100_000);

    /** The owner reads nothing of blocked people who are out, and some can hear it from nobody else. */
    async function ask(phone: Phone): Promise<void> {
      asking.add(phone);
      await phoneOf("Owner").app.contacts.setBlocked(phone.orvelId, false);
      await phone.app.writeToGroup(groupId, "Am I in?").catch(() => {}); // they may know by now
    }

    /** Nobody else knows whom Mallory has told that they are in. They hear better once they write. */
    async function settle(): Promise<void> {
      const misled = await agree(true);
      if (misled.length > 0) await relays.jump(LATER_MS);
      for (const phone of misled) await ask(phone);
      await agree(false);
      for (const phone of phones) {
        if (asking.has(phone)) continue;
        expect((await phone.app.texts(groupId)).join()).not.toContain("Am I in?");
      }
    }

    /** Changes all that can be changed. Gives what nobody outside may learn. */
    async function changeAll(): Promise<string[]> {
      const owner = phoneOf("Owner");
      const { removeMember, renameGroup, addMember, setMemberRole } = owner.app.groups;
      await removeMember(groupId, phoneOf(LIAR).orvelId);
      const newcomer = await startPhone({ relays, name: NEWCOMER });
      await owner.scan(newcomer);
      names.push(NEWCOMER);
      phones.push(newcomer);
      await renameGroup(groupId, "Safe house");
      await setPicture(owner, pictureOf(500, 500));
      await addMember(groupId, newcomer.orvelId);
      await setMemberRole(groupId, newcomer.orvelId, "admin");
      await settle();
      const { name = "", picture = "" } = (await stateOf(owner, groupId)) ?? {};
      return [name, picture, newcomer.orvelId];
    }

    /** With all that they have kept. `list`: Mallory's, from when she was an admin. */
    async function askFromOutside(list: List): Promise<Phone[]> {
      const { members = [], counts } = (await phoneOf("Owner").app.db.getGroup(groupId)) ?? {};
      const isOut = ([name]: [string, unknown]) => !members.includes(phoneOf(name).orvelId);
      const restoring = [...firstBackups].filter(isOut).map((one) => restore(...one));
      const outsiders = await Promise.all(restoring);
      const raised = outsiders.map(({ orvelId }) => [orvelId, (counts?.people[orvelId] ?? 0) + 1]);
      const people = { ...list.counts.people, ...Object.fromEntries(raised) };
      const mallory = phoneOf(LIAR);
      await mallory.isOnline();
      for (const payload of [list, { ...list, counts: { ...list.counts, people } }]) {
        for (const { orvelId } of [...firstBackups.keys()].map(phoneOf)) {
          await mallory.app.sendPayload(orvelId, payload).catch(() => {});
        }
      }
      await Promise.all(outsiders.map(ask));
      await settle();
      return outsiders;
    }

    try {
      const liarsList: List | undefined = await firstLiar?.app.groupPayloadOf(groupId, META);
      if (hasTrouble) await Promise.all(names.map(backUp));
      for (const entry of backups) firstBackups.set(...entry);
      for (let i = 0; i < Number(GROUP_STEPS); i++) {
        const [who, other] = [pick(SIGNERS), pick(SIGNERS)];
        const [phone, another] = [phoneOf(who), phoneOf(other)];
        const isAtOnce = phone !== another && random() < 0.2;
        const steps = isAtOnce ? [pick(change), pick(change)] : [pick(any)];
        const runs = steps.map(([name, run], at) => {
          story.push(at === 0 ? `${who} ${name}` : `  and at once ${other} ${name}`);
          return run(at === 0 ? phone : another);
        });
        await Promise.all(runs);
      }
      for (const phone of phones) await phone.restore();
      if (hasTrouble) await endLies();
      await relays.jump(LATER_MS);
      await Promise.all(phones.map((phone) => phone.restart()));
      await settle();
      for (const { guest, writer, bubbleId } of withheld) {
        const [{ app, orvelId }, { orvelId: writerId }] = [phoneOf(guest), phoneOf(writer)];
        const id = groupMessageId(bubbleId, orvelId);
        const { isHandled } = await app.db.loadPeerState(writerId, [id, id]);
        expect([bubbleId, isHandled]).toEqual([bubbleId, false]);
      }
      if (!liarsList) return;
      const news = await changeAll();
      const outsiders = await askFromOutside(liarsList);
      // Who has asked a peer for lost mail waits a minute before the next time.
      await passUntil(relays, async () => {
        const waiting = await Promise.all(phones.map(({ app }) => app.db.countOutboxJobs()));
        return waiting.every((count) => count === 0);
      });
      for (const { app, orvelId } of outsiders) {
        const heard = await app.overheard(groupId);
        expect([orvelId, ...news.filter((word) => heard.includes(word))]).toEqual([orvelId]);
      }
    } catch (error) {
      console.log(`GROUP_SEED=${seed} GROUP_STEPS=${GROUP_STEPS}\n${story.join("\n")}`);
      const groups = await Promise.all(phones.map(({ app }) => app.db.getGroup(groupId)));
      const { people: known = {} } = groups[0]?.counts ?? {};
      for (const [at, group] of groups.entries()) {
        const { removed, name, govVersion, permissions, avatarImage, counts } = group ?? {};
        const { people = {}, ...info } = counts ?? {};
        const telling = Object.entries(people).filter(
          ([id, count]) => !ghosts.includes(id) && (at === 0 || count !== known[id]),
        );
        const contacts = (await phones[at]?.app.contacts.contacts()) ?? [];
        const blocked = contacts.filter((one) => one.blocked).map(({ orvelId }) => orvelId);
        const right = permissions?.whoCanEditInfo;
        const facts = { removed, name, govVersion, right, avatarImage, info, blocked, telling };
        console.log(names[at], phones[at]?.orvelId, JSON.stringify(facts));
      }
      throw error;
    }
  },
  600_000,
);
