import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openWithKey } from "@/db/connection/databaseFile";
import { fromB64, toHex } from "@/utils/encoding";
import { type Phone, startPhone } from "./phone";
import { startRelays } from "./relays";

const ANSWER_MS = 300;
const LATER_MS = 10 * 60_000;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** What one phone has stored, whatever it is. */
async function storedIn({ folder }: Phone) {
  const items = JSON.parse(readFileSync(join(folder, "secure-store.json"), "utf8"));
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const db = await openWithKey("corvane.db", toHex(fromB64(items["orvel.dbEncKey.b64"])));
  const tables = await db.all<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE sql LIKE 'CREATE TABLE%'",
  );
  const rows = await Promise.all(tables.map(({ name }) => db.all(`SELECT * FROM ${name}`)));
  await db.close();
  return {
    items: Object.keys(items).sort(),
    files: entries
      .filter((entry) => entry.isFile())
      .map(({ name }) => name)
      .sort(),
    rows: rows.flat(),
  };
}

test("nothing comes back after a wipe, whatever was under way", async () => {
  const relays = await startRelays();
  const ben = await startPhone({ relays, name: "Ben" });
  const anna = await startPhone({ relays, hasSlowStorage: true });
  const bensPhoto = `${await ben.app.files.documentDirectory()}photo.jpg`;
  await ben.app.files.writeBytes(bensPhoto, new Uint8Array(100_000));
  process.env.PHONE_FOLDER = anna.folder;
  for (const moment of [10, 60, 150, 300, 600, 1_000, 2_000]) {
    let isWiped = false;
    const over = (step: () => Promise<unknown>) => async () => {
      while (!isWiped) await Promise.all([step().catch(() => {}), pause(5)]);
    };
    await anna.app.setTorTroubles({});
    await anna.generate("Anna");
    const { orvelId } = anna;
    const photo = `${await anna.app.files.cacheDirectory()}photo.jpg`;
    await anna.app.files.writeBytes(photo, new Uint8Array(100_000));
    const picked = Array.from({ length: 20 }, (_, i) => `${photo}.${i}`); // each goes once it is sent
    await Promise.all(picked.map((uri) => anna.app.files.copy(photo, uri)));
    const work: (() => Promise<unknown>)[] = [
      () => anna.app.identity.createSlot().then(moment % 20 ? anna.app.identity.switchSlot : null),
      over(() => anna.app.contacts.addByOrvelId(ben.orvelId)),
      over(() => anna.app.write(ben.orvelId, "text")),
      over(() =>
        anna.app.sendFiles(ben.orvelId, [{ uri: picked.pop() ?? photo, type: "image/jpeg" }]),
      ),
      over(() => anna.app.identity.updateProfile("Anna", "#3b82f6", photo)),
      over(() => anna.app.openMedia(ben.orvelId)),
      over(() => ben.app.contacts.addByOrvelId(orvelId)),
      over(() => ben.app.sendFiles(orvelId, [{ uri: bensPhoto, type: "image/jpeg" }])),
    ];
    for (const begin of work) begin().catch(() => {});
    await pause(moment);
    await anna.app.setTorTroubles({ delayMs: ANSWER_MS }); // these answers come after the wipe
    await pause(20);
    isWiped = true;
    await anna.app.identity.reset();
    await pause(ANSWER_MS);
    await anna.jump(LATER_MS);
    await pause(50);
    await anna.app.db.withDb(() => {}); // what the next profile writes is complete
    await anna.app.db.closeActiveDatabase();
    expect({ moment, ...(await storedIn(anna)) }).toEqual({
      moment,
      items: ["orvel.dbEncKey.b64", "orvel.torConnection"],
      files: ["corvane.db", "secure-store.json"],
      rows: [],
    });
  }
});
