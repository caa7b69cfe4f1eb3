import { cpSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openWithKey } from "@/db/connection/databaseFile";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";
import { fromB64, toHex } from "@/utils/encoding";
import { dbEncKeySlot } from "@/utils/slots";
import { type Phone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const TEXT = "the code is 4711";
const DATABASE = "SQLite/corvane.db";

/**
 * A copy of the phone's database, without its encryption: the sealed texts that it shows, and all of
 * its bytes, also those that nothing uses any more.
 */
async function openedDatabase({ folder }: Phone) {
  const copy = join(phoneFolder(), "documents", DATABASE);
  mkdirSync(join(copy, ".."), { recursive: true });
  cpSync(join(folder, "documents", DATABASE), copy);
  const items = JSON.parse(readFileSync(join(folder, "secure-store.json"), "utf8"));
  const db = await openWithKey("corvane.db", toHex(fromB64(items[dbEncKeySlot("self")])));
  const rows = await db.all<{ body: string }>("SELECT body FROM messages");
  await db.execute("PRAGMA rekey = ''");
  await db.close();
  return { sealed: rows.map(({ body }) => body), bytes: readFileSync(copy, "latin1") };
}

test.each(["deleted", "deleted while the app is closed", "expired"])(
  "a text that has %s stands nowhere on its recipient's phone",
  async (how) => {
    const relays = await startRelays();
    const [anna, ben] = await startPhones(relays, "Anna", "Ben");
    await anna.scan(ben);
    await ben.scan(anna);
    await ben.app.preferences.set("notifPreview", true);
    if (how === "expired") await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 60);
    const id = await anna.app.write(ben.orvelId, TEXT);
    await until(() => ben.tray.items.length === 1 && ben.tray.badge === 1);
    // Nothing would take the words away at their time if the app slept by then.
    expect(ben.tray.items[0]?.body.includes(TEXT)).toBe(how !== "expired");
    await ben.app.write(anna.orvelId, "thanks", id);
    await ben.app.messages.togglePin(anna.orvelId, id);
    const before = await openedDatabase(ben);
    expect(before.sealed).toHaveLength(2);

    if (how === "expired") await relays.jump(61_000);
    else {
      if (how !== "deleted") await ben.kill();
      await anna.app.sendDeleteForEveryone(ben.orvelId, id);
      if (how !== "deleted") await ben.start({ kind: "wakeup" });
    }
    await until(() => ben.tray.items.length === 0 && ben.tray.badge === 0);

    const { messages } = ben.app;
    await messages.loadChatList();
    await messages.loadChat(anna.orvelId);
    const shown = [messages.byChat(), messages.aside(), messages.previews(), messages.pinnedMsg()];
    const seen = JSON.stringify(await Promise.all(shown), (_, value) =>
      value instanceof Map ? [...value] : value,
    );
    expect(seen).toContain("thanks");
    expect(seen).not.toContain(TEXT);
    expect(await messages.search("4711")).toEqual([]);
    const after = await openedDatabase(ben);
    const [text = ""] = before.sealed.filter((body) => !after.sealed.includes(body));
    expect(before.bytes).toContain(text);
    expect(after.bytes).not.toContain(text);
  },
);
