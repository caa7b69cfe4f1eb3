import { cpSync, rmSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { passPatience, passUntil } from "./byName";
import { hasCalmedDown, seesTexts, startFriends, ways } from "./friends";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const HOUR_MS = 3_600_000;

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

test.each(ways)(
  "what was written before the storage went back stands above what is read first: %s",
  async (_, isGreater) => {
    const relays = await startRelays();
    const [writer, reader] = await startFriends(relays, isGreater);
    await hasCalmedDown(relays, writer, reader);
    const putBack = await copyStorage(writer);
    await reader.app.write(writer.orvelId, "and?");
    await seesTexts(writer, reader, ["hello", "hi", "and?"]);
    await reader.stop();
    await writer.app.write(reader.orvelId, "one"); // to the mailbox
    await writer.app.write(reader.orvelId, "two");
    await putBack();
    const busy = { answer: { ok: false, error: "busy" }, times: Number.POSITIVE_INFINITY };
    relays.official.spoil("envelope:mb", busy);
    void writer.app.write(reader.orvelId, "three").catch(() => {});
    await passPatience(relays); // it goes by name
    await passUntil(relays, async () => (await writer.app.db.countOutboxJobs()) === 0);
    const mailboxes = ["mailbox:auth:response", "POST /mailbox/fetch"];
    for (const name of mailboxes) relays.official.spoil(name, { dropped: true, times: 1000 });
    await reader.start();
    const arrived = async () =>
      (await reader.app.texts(writer.orvelId)).filter((text) => /^(one|two|three)$/.test(text));
    await until(async () => (await arrived()).length === 1);
    expect(await arrived()).toEqual(["three"]);
    for (const name of mailboxes) relays.official.spoil(name, { delayMs: 0 });
    await reader.restart();
    await until(async () => (await arrived()).length === 3);
    expect(await arrived()).toEqual(["one", "two", "three"]);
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
