import { cpSync, rmSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { passPatience, passUntil } from "./byName";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const HOUR_MS = 3_600_000;

const seesTexts = (phone: Phone, peer: Phone, texts: readonly string[]) =>
  until(async () => {
    expect((await phone.app.texts(peer.orvelId)).sort()).toEqual([...texts].sort());
    return true;
  });

/** Each has read all that the other's phone has sent by itself. */
const hasCalmedDown = (relays: Relays, ...phones: Phone[]) =>
  until(async () => {
    const counts = await Promise.all(phones.map(({ app }) => app.db.countOutboxJobs()));
    return counts.every((count) => count === 0) && !relays.official.hasMail();
  });

/** Two who know each other, and have written. The first one's Orvel ID is the greater one if `isGreater`. */
async function startFriends(relays: Relays, isGreater: boolean): Promise<[Phone, Phone]> {
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "hello");
  await seesTexts(ben, anna, ["hello"]);
  await ben.app.write(anna.orvelId, "hi");
  await seesTexts(anna, ben, ["hello", "hi"]);
  await hasCalmedDown(relays, anna, ben);
  return anna.orvelId > ben.orvelId === isGreater ? [anna, ben] : [ben, anna];
}

/** Keeps its storage as it is now. Gives what puts it back. */
async function copyStorage(phone: Phone): Promise<() => Promise<void>> {
  await phone.stop();
  const copy = `${phone.folder}-copy`;
  cpSync(phone.folder, copy, { recursive: true });
  await phone.start();
  await phone.hasMailbox();
  return async () => {
    await phone.stop();
    rmSync(phone.folder, { recursive: true });
    cpSync(copy, phone.folder, { recursive: true });
    rmSync(copy, { recursive: true });
    await phone.start();
    await phone.isOnline();
  };
}

const ways = [
  ["the greater ID", true],
  ["the lower ID", false],
] as const;

test.each(ways)(
  "a text that can't be read is asked for until it is there: %s",
  async (_, isGreater) => {
    const relays = await startRelays({ takesIdsOnce: true });
    const [loser, peer] = await startFriends(relays, isGreater);
    await relays.jump(50_000);
    await loser.app.db.deleteAllSessions(peer.orvelId);
    for (const name of ["prekeys:fetch", "envelope", "envelope:v2"]) {
      relays.official.spoil(name, { answer: { ok: false, error: "busy" } });
    }
    await peer.app.write(loser.orvelId, "read me");
    await seesTexts(loser, peer, ["hello", "hi", "read me"]);
  },
);

test.each(ways)(
  "killed before it could ask, a phone asks at its next start: %s",
  async (_, isGreater) => {
    const relays = await startRelays();
    const [loser, peer] = await startFriends(relays, isGreater);
    await relays.jump(50_000);
    await loser.app.db.deleteAllSessions(peer.orvelId);
    relays.official.spoil("prekeys:fetch", { dropped: true });
    const acknowledged = () =>
      relays.official.log.filter(({ name }) => name === "envelope:ack").length;
    const before = acknowledged();
    await peer.app.write(loser.orvelId, "read me");
    await until(() => acknowledged() > before);
    await loser.kill();
    relays.official.spoil("prekeys:fetch", { delayMs: 0 });
    await loser.start();
    await seesTexts(loser, peer, ["hello", "hi", "read me"]);
  },
);

test("a text that came by two ways is deleted once, and not the repeat of it", async () => {
  const relays = await startRelays({ takesIdsOnce: true });
  const [loser, peer] = await startFriends(relays, true);
  await loser.app.db.deleteAllSessions(peer.orvelId);
  await loser.stop();
  const id = await peer.app.write(loser.orvelId, "read me");
  await relays.jump(50_000);
  await peer.cut();
  const { log } = relays.official;
  const start = log.length;
  const hasSeen = (name: RegExp, key = "", value = "") =>
    log
      .slice(start)
      .some((one) => name.test(one.name) && (!key || Object(one.body)[key] === value));
  await loser.start();
  await until(() => hasSeen(/^POST .mailbox.fetch$/) && hasSeen(/^envelope:ack$/, "id", id));
  await until(() => hasSeen(/^envelope$/, "to", peer.orvelId)); // it has asked
  await loser.cut();
  await peer.restore();
  await peer.background();
  await peer.foreground();
  await until(() => hasSeen(/^envelope:(mb|v2)$/, "id", id));

  relays.official.spoil("mailbox:auth:response", { delayMs: 500 }); // the mailbox is visited first
  await loser.restore();
  await loser.background();
  await loser.foreground();
  await seesTexts(loser, peer, ["hello", "hi", "read me"]);
});

test.each(ways)(
  "a repeat that the relay drops, for it still keeps the first text, is asked for again: %s",
  async (_, isGreater) => {
    const relays = await startRelays({ takesIdsOnce: true });
    const [loser, peer] = await startFriends(relays, isGreater);
    await relays.jump(50_000);
    await loser.app.db.deleteAllSessions(peer.orvelId);
    const { log } = relays.official;
    relays.official.spoil("envelope:ack", { dropped: true, times: 1000 });
    const id = await peer.app.write(loser.orvelId, "read me");
    const sent = () =>
      log.filter(({ name, body }) => /^envelope:(mb|v2)$/.test(name) && Object(body).id === id);
    await until(() => sent().length > 1);
    relays.official.spoil("envelope:ack", { delayMs: 0 });
    await loser.restart();
    await until(async () => {
      await relays.jump(5_000);
      return (await loser.app.texts(peer.orvelId)).includes("read me");
    });
    await seesTexts(loser, peer, ["hello", "hi", "read me"]);
  },
);

test.each(ways)(
  "also when it was repeated before the first one could be fetched: %s",
  async (_, isGreater) => {
    const relays = await startRelays({ takesIdsOnce: true });
    const [loser, peer] = await startFriends(relays, isGreater);
    const { log } = relays.official;
    await loser.app.db.deleteAllSessions(peer.orvelId);
    await loser.stop();
    const id = await peer.app.write(loser.orvelId, "read me");
    await relays.jump(HOUR_MS);
    await peer.restart();
    await peer.hasMailbox();
    const mailboxes = ["mailbox:auth:response", "POST /mailbox/fetch"];
    for (const name of mailboxes) relays.official.spoil(name, { dropped: true, times: 1000 });
    await loser.start();
    await loser.isOnline();
    const writeByName = async (text: string) => {
      void loser.app.write(peer.orvelId, text).catch(() => {});
      await passPatience(relays);
      await passUntil(relays, async () => (await peer.app.texts(loser.orvelId)).includes(text));
    };
    await writeByName("back again");
    await until(async () => (await loser.app.db.loadHearing(peer.orvelId)).readAt > 0);
    await until(() => log.filter(({ body }) => Object(body).id === id).length > 1);
    await writeByName("what's new?");
    for (const name of mailboxes) relays.official.spoil(name, { delayMs: 0 });
    await until(async () => {
      await relays.jump(5_000);
      return (await loser.app.texts(peer.orvelId)).includes("read me");
    });
  },
);

test("what has to leave once more isn't given up after a day", async () => {
  const relays = await startRelays();
  const [loser, peer] = await startFriends(relays, true);
  await relays.jump(50_000);
  await loser.app.db.deleteAllSessions(peer.orvelId);
  relays.official.spoil("prekeys:fetch", { delayMs: 500 }); // the request isn't there at once
  const id = await peer.app.write(loser.orvelId, "read me");
  const sending = ["envelope:mb", "envelope:v2"];
  const busy = { answer: { ok: false, error: "busy" }, times: 1000 };
  for (const name of sending) relays.official.spoil(name, busy);
  await until(async () => (await peer.app.db.loadOutboxJobs()).some(({ msgId }) => msgId === id));
  await relays.jump(50 * HOUR_MS);
  for (const name of sending) relays.official.spoil(name, { delayMs: 0 });
  await until(async () => {
    await relays.jump(10_000);
    return (await loser.app.texts(peer.orvelId)).includes("read me");
  });
});

/** Gives what writes to the reader, in the middle of what it has to say. */
async function startStory(relays: Relays, isGreater: boolean) {
  const [writer, reader] = await startFriends(relays, isGreater);
  const known = ["hello", "hi"];
  const tell = async (...texts: string[]) => {
    for (const text of texts) await writer.app.write(reader.orvelId, text);
    known.push(...texts);
  };
  await tell("1");
  await seesTexts(reader, writer, known);
  await hasCalmedDown(relays, writer, reader);
  const putBack = await copyStorage(writer);
  await tell("2", "3", "4", "5", "6", "7", "8", "9");
  await seesTexts(reader, writer, known);
  await relays.jump(50_000);
  await putBack();
  await writer.hasMailbox();
  return { writer, reader, known, tell };
}

test.each(ways)(
  "what is written after the storage went back to a copy is read: %s",
  async (_, isGreater) => {
    const relays = await startRelays({ takesIdsOnce: true });
    const { writer, reader, known, tell } = await startStory(relays, isGreater);
    await tell("a", "b");
    await seesTexts(reader, writer, known);
    await tell("c");
    await seesTexts(reader, writer, known);
  },
);

test.each(ways)(
  "what has to be repeated stands above what was written after it, and was read before: %s",
  async (_, isGreater) => {
    const relays = await startRelays();
    const { writer, reader, tell } = await startStory(relays, isGreater);
    relays.official.spoil("envelope", { dropped: true, times: 1000 }); // the request for it
    const texts = [..."abcdefghi"];
    await tell(...texts); // the storage had gone back by eight
    const read = async () => (await reader.app.texts(writer.orvelId)).slice(-texts.length);
    await until(async () => (await read()).includes("i"));
    relays.official.spoil("envelope", { delayMs: 0 });
    await until(async () => {
      await relays.jump(10_000);
      const arrived = await reader.app.texts(writer.orvelId);
      return texts.every((text) => arrived.includes(text));
    });
    expect(await read()).toEqual(texts);
  },
);

test("also by somebody who was away, and writes before having read it", async () => {
  const relays = await startRelays();
  const { writer, reader, known, tell } = await startStory(relays, true);
  await reader.cut();
  await tell("a", "b");
  const own = ["c", "d"];
  for (const text of own) await reader.app.write(writer.orvelId, text).catch(() => {});
  await relays.jump(HOUR_MS);
  await reader.restore();
  await reader.background();
  await reader.foreground();
  await seesTexts(reader, writer, [...known, ...own]);
});

test.each(ways)(
  "what a peer couldn't read comes before what is written after its storage went back: %s",
  async (_, isGreater) => {
    const relays = await startRelays();
    const [writer, loser] = await startFriends(relays, isGreater);
    const putBack = await copyStorage(loser);
    for (const [from, to] of [
      [writer, loser],
      [loser, writer],
      [writer, loser],
    ] as const) {
      const id = await from.app.write(to.orvelId, "so far");
      await until(async () => (await to.app.db.getMessage(id)) !== null);
    }
    relays.official.spoil("mailbox:auth:response", { dropped: true, times: 100 });
    relays.official.spoil("POST /mailbox/fetch", { dropped: true, times: 100 });
    await putBack();
    await writer.app.write(loser.orvelId, "one");
    void loser.app.write(writer.orvelId, "in a session of long ago").catch(() => {});
    await passPatience(relays); // it has no mailbox, and goes by name
    const hasGivenUp = async () => !(await writer.app.db.loadRatchetSession(loser.orvelId));
    await passUntil(relays, hasGivenUp);
    await writer.app.write(loser.orvelId, "two");
    for (const name of ["mailbox:auth:response", "POST /mailbox/fetch"]) {
      relays.official.spoil(name, { delayMs: 0 });
    }
    await loser.restart();
    const arrived = async () =>
      (await loser.app.texts(writer.orvelId)).filter((text) => /^(one|two)$/.test(text));
    await until(async () => (await arrived()).length === 2);
    expect(await arrived()).toEqual(["one", "two"]);
  },
);

test.each(ways)(
  "what a phone with an older storage writes is asked for, though the next text can be read: %s",
  async (_, isGreater) => {
    const relays = await startRelays();
    const [writer, reader] = await startFriends(relays, isGreater);
    const putBack = await copyStorage(writer);
    await writer.app.write(reader.orvelId, "with the same key");
    await seesTexts(reader, writer, ["hello", "hi", "with the same key"]);
    await reader.stop();
    await putBack();
    await writer.app.write(reader.orvelId, "one");
    await writer.app.write(reader.orvelId, "two");
    await reader.start();
    await seesTexts(reader, writer, ["hello", "hi", "with the same key", "one", "two"]);
  },
);

test.each(["a chat", "a group"])(
  "what a reader had lost stands above what came before it was repeated: %s",
  async (where) => {
    const relays = await startRelays();
    const [writer, reader] = await startFriends(relays, true);
    const groupId = where === "a group" && (await writer.app.makeGroup("Us", [reader.orvelId]));
    if (groupId) await until(() => reader.app.db.getGroup(groupId));
    const told: string[] = [];
    const read = async () => {
      const texts = await reader.app.texts(groupId || writer.orvelId);
      return texts.map((text) => text.replace(/^.*: /, "")).filter((text) => /^\d$/.test(text));
    };
    const tell = async (...texts: string[]) => {
      for (const text of texts) {
        if (groupId) await writer.app.writeToGroup(groupId, text);
        else await writer.app.write(reader.orvelId, text);
      }
      told.push(...texts);
      await until(async () => (await read()).includes(texts.at(-1) ?? ""));
    };
    const answer = async (text: string) => {
      const id = await reader.app.write(writer.orvelId, text);
      await until(() => writer.app.db.getMessage(id));
    };
    await tell("1");
    await answer("and?");
    await tell("2");
    const putBack = await copyStorage(reader);
    await tell("3", "4");
    await answer("I see");
    await relays.jump(50_000);
    await putBack();

    const lanes = ["envelope:mb", "envelope:v2"];
    for (const name of lanes) relays.official.spoil(name, { delayMs: 1500 });
    const answering = answer("what was that?");
    await pause(500); // it is written in the session that the copy has, and arrives after the next text
    for (const name of lanes) relays.official.spoil(name, { delayMs: 0 });
    await tell("5");
    expect(await read()).toEqual(["1", "2", "5"]);
    await answering;
    await until(async () => (await read()).includes("4"));
    expect(await read()).toEqual(told);
  },
);

test.each(ways)(
  "a text that newer ones have overtaken isn't lost with its reader's storage: %s",
  async (_, isGreater) => {
    const relays = await startRelays({ takesIdsOnce: true });
    const [loser, peer] = await startFriends(relays, isGreater);
    const talk = async (text: string, isByName = false) => {
      for (const [from, to] of [
        [peer, loser],
        [loser, peer],
      ] as const) {
        void from.app.write(to.orvelId, text).catch(() => {});
        if (isByName) await passPatience(relays);
        await passUntil(relays, async () => (await to.app.texts(from.orvelId)).includes(text));
      }
    };
    const putBack = await copyStorage(loser);
    await talk("one");
    await talk("two");
    const mailboxes = ["mailbox:auth:response", "POST /mailbox/fetch"];
    for (const name of mailboxes) relays.official.spoil(name, { dropped: true, times: 1000 });
    await loser.restart();
    await peer.app.write(loser.orvelId, "read me"); // to the mailbox
    await peer.restart(); // from now on the other way
    await relays.jump(HOUR_MS);
    await talk("three", true);
    await talk("four", true);
    expect(await loser.app.texts(peer.orvelId)).not.toContain("read me");
    await putBack();
    for (const name of mailboxes) relays.official.spoil(name, { delayMs: 0 });
    await loser.restart();
    await until(async () => {
      await relays.jump(5_000);
      return (await loser.app.texts(peer.orvelId)).includes("read me");
    });
  },
);

test("somebody in a group whom an older storage doesn't know yet is heard", async () => {
  const relays = await startRelays({ takesIdsOnce: true });
  const [anna, ben, carl] = await startPhones(relays, "Anna", "Ben", "Carl");
  for (const friend of [ben, carl]) await anna.scan(friend);
  const groupId = await anna.app.makeGroup("Friends", [ben.orvelId, carl.orvelId]);
  for (const { app } of [ben, carl]) await until(() => app.db.getGroup(groupId));
  const putBack = await copyStorage(ben);
  const hears = (reader: Phone, text: string) =>
    until(async () => (await reader.app.texts(groupId)).some((one) => one.endsWith(text)));
  for (const text of ["hello", "how are you?"]) {
    for (const [from, to] of [
      [carl, ben],
      [ben, carl],
    ] as const) {
      await from.app.writeToGroup(groupId, text);
      await hears(to, `: ${text}`);
    }
  }
  await ben.stop();
  await carl.app.writeToGroup(groupId, "read me");
  await until(async () => (await carl.app.db.countOutboxJobs()) === 0);
  await putBack();
  await until(async () => {
    await relays.jump(5_000);
    return (await ben.app.texts(groupId)).includes("Carl: read me");
  });
});
