/*
 * Drives the message store through its actions and compares three things: what it holds in memory,
 * what the database holds, and what is left after a restart. Tests put rows into the database
 * directly when the store shall not know of them yet, and go through append or appendReceived when
 * its counts, previews and pages shall follow. Each test begins with empty tables and the store's
 * initial state. Much of it runs reads, arrivals and deletions at the same time, so the outcome
 * must not depend on which ends first. The last part checks that duress mode keeps the real rows
 * out of sight and unchanged.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { getOrCreateDecoyBlob } from "@/db/decoyData";
import {
  bringBackFromFuture,
  getAllUnreadCounts,
  getChatDraft,
  getChatEphemeralTimer,
  getMessage,
  loadRatchetSession,
  saveContact,
  saveMessage,
  saveRatchetSession,
  setChatDraft,
  withDb,
} from "@/db/local";
import { expiryClock } from "@/net/expiryClock";
import { confirmRelayTime } from "@/net/relayClock";
import { files } from "@/platform/files";
import { getActiveChatNotificationId } from "@/runtime/services";
import "@/start/hookOwners";
import type { Message } from "@/types/message";
import { useContacts } from "./contacts";
import { messagesOf, useMessages } from "./messages";
import { findShown } from "./messages/state";
import { usePreferences } from "./preferences";

const store = useMessages.getState;
const shown = (chatId = "chat") => messagesOf(chatId)(store()).map(({ id }) => id);
const setDuress = (duressActive: boolean) => usePreferences.setState({ duressActive });

/**
 * By default a received message of the one chat most tests use. The body is made from the id, so a
 * search for "text of" matches each message that wasn't given a body of its own.
 */
const message = (id: string, fields: Partial<Message> = {}): Message => ({
  id,
  chatId: "chat",
  direction: "in",
  body: `text of ${id}`,
  createdAt: 1000,
  senderId: "chat",
  ...fields,
});

/** "000", "001" and so on, one each second. */
const idsFrom = (first: number, count: number) =>
  Array.from({ length: count }, (_, i) => String(first + i).padStart(3, "0"));

/**
 * The id tells the time: "070" was created at 70_000. A test can thus place a message between two
 * others, as 100_500 lies between "100" and "101". The rows are written to the database without
 * the store's actions.
 */
async function fill(count: number): Promise<void> {
  for (const [i, id] of idsFrom(0, count).entries()) {
    await saveMessage(message(id, { createdAt: i * 1000 }));
  }
}

/** As after a start of the app. */
const restart = () => useMessages.setState(useMessages.getInitialState(), true);

/**
 * Whole rows in a fixed order, so that two snapshots are equal only if no column of either table
 * has changed.
 */
const allRows = () =>
  withDb(async (db) => [
    await db.all("SELECT * FROM messages ORDER BY id"),
    await db.all("SELECT * FROM chat_state ORDER BY chat_id"),
  ]);

beforeEach(async () => {
  setDuress(false);
  // No chat counts as open, so arrivals are unread unless a test registers another answer.
  getActiveChatNotificationId.register(() => null);
  await withDb((db) =>
    db.execute("DELETE FROM messages; DELETE FROM chat_state; DELETE FROM contacts"),
  );
  restart();
});
afterEach(() => {
  // The real timers come back first, so that the two clock calls below run on real time and not on
  // that of the test.
  vi.useRealTimers();
  expiryClock();
  confirmRelayTime(); // else so long a jump would be doubted for a minute
});

describe("pages", () => {
  test("a chat opens with its newest page, and goes on to its beginning", async () => {
    await fill(120);
    await store().loadChat("chat");
    // Of 120 messages the newest 50 are shown, which are "070" to "119".
    expect(shown()).toEqual(idsFrom(70, 50));
    // 70 messages are still missing. Started together, the two calls must not add the same stretch
    // twice: the exact list would show a doubled id as well as a lost one.
    await Promise.all([store().loadOlder("chat"), store().loadOlder("chat")]);
    expect(shown()).toEqual(idsFrom(0, 120));
    await store().loadOlder("chat");
    expect(store()).toMatchObject({ hasOlder: { chat: false }, previews: { chat: { id: "119" } } });
  });

  test("all unread messages are on the first page", async () => {
    await fill(20);
    // These 60 have the same createdAt, so time alone can't put them in order. Going through
    // appendReceived makes them unread, which the 20 from fill are not.
    for (const id of idsFrom(20, 60)) await store().appendReceived(message(id, { createdAt: 1e6 }));
    restart();
    await store().loadAllUnreads();
    expect(store().unreadCounts.chat).toBe(60);
    await store().loadChat("chat");
    // 60 unread messages are more than a usual page of 50. The page has to grow past them, and
    // here it reaches the beginning of the chat.
    expect(shown()).toEqual(idsFrom(0, 80));
  });

  test("also one that came late, and stands far above the newest", async () => {
    await fill(200);
    // At 100_500 it stands just below "100", with 99 newer messages after it. The newest 50 alone
    // would begin at "150" and leave it out, though it is unread.
    await store().appendReceived(message("late", { createdAt: 100_500 }), undefined, true);
    restart();
    await store().loadAllUnreads();
    await store().loadChat("chat");
    expect(shown()).toContain("late");
  });

  test("a look at an old message leads back to the newest without a gap", async () => {
    await fill(200);
    const before = store().moves.chat;
    expect(await store().loadAround("chat", "050")).toBe(true);
    const { moves } = store();
    // A jump to another stretch changes the chat's entry in moves, while adding pages to the same
    // stretch must leave the whole object as it was.
    expect(moves.chat).not.toBe(before);
    expect(shown()).toContain("050");
    expect(shown()).toHaveLength(50);
    await store().appendReceived(message("new", { createdAt: 1e6 }));
    // The loaded stretch ends long before the newest message. Putting the arrival at its end would
    // hide the gap between them, so only the preview follows.
    expect(shown()).not.toContain("new");
    expect(store().previews.chat?.id).toBe("new");
    while (store().hasNewer.chat) await store().loadNewer("chat");
    expect(store().moves).toBe(moves); // with more pages it is still the same stretch
    // Where the stretch begins is left open. If it begins at "025", the 175 ids up to "199" must
    // follow without a gap, and then the new one.
    expect(shown()).toEqual([...idsFrom(Number(shown()[0]), 200 - Number(shown()[0])), "new"]);

    await store().loadAround("chat", "010");
    await store().append(message("mine", { direction: "out", createdAt: 2e6 }));
    // Writing something oneself leads back to the newest messages. That may still be going on when
    // append has resolved, hence the wait.
    await vi.waitFor(() => expect(shown().slice(-2)).toEqual(["new", "mine"]));
    expect(await store().loadAround("chat", "nowhere")).toBe(false);
  });

  test("older ones take the place of a page that has disappeared", async () => {
    // Only Date is faked. Real timers keep running, and vi.waitFor and the storage can go on while
    // the test sets the time by hand.
    vi.useFakeTimers({ toFake: ["Date"], now: 1e6 });
    await fill(60);
    const expiring = idsFrom(60, 55);
    for (const id of expiring) {
      await saveMessage(message(id, { createdAt: 1e6, expiresAt: 2e6 }));
    }
    await store().loadChat("chat");
    // 55 messages will expire, but only "065" to "114" are loaded. The five above them are due at
    // the same moment, and must not come up when the page is filled again.
    expect(shown()).toEqual(expiring.slice(-50));
    vi.setSystemTime(2e6);
    store().pruneExpired();
    await vi.waitFor(() => expect(shown()).toEqual(idsFrom(10, 50)));
    await store().loadOlder("chat");
    expect(shown()).toEqual(idsFrom(0, 60));
  });

  test("messages that come while a chat is read are neither lost nor doubled", async () => {
    await fill(60);
    const arrivals = idsFrom(60, 20);
    // The appends are started but not awaited, so they overlap with both reads below. A message
    // may then be found by a read and also be added by its own append, yet must be there once.
    const appends = arrivals.map((id) => store().appendReceived(message(id, { createdAt: 1e6 })));
    await Promise.all([store().loadChat("chat"), store().loadOlder("chat"), ...appends]);
    // How far the first reads got depends on their order. This one fetches what may be left, so
    // that only the end result is compared.
    await store().loadOlder("chat");
    expect(shown()).toEqual(idsFrom(0, 80));
    expect(store().unreadCounts.chat).toBe(20);
  });

  test("memory lets go of the chats that weren't opened for longest", async () => {
    const chats = idsFrom(0, 12);
    for (const chatId of chats) await saveMessage(message(`in ${chatId}`, { chatId }));
    for (const chatId of chats) {
      await store().loadChat("000"); // looked at again and again
      await store().loadChat(chatId);
    }
    // Ten chats stay: "003" to "011", and "000", which was opened again before each of the others.
    // Only "001" and "002" have gone, so what counts is the last opening and not the first.
    expect(Object.keys(store().byChat).sort()).toEqual(["000", ...idsFrom(3, 9)]);
    expect(shown("000")).toEqual(["in 000"]);
    expect(store().previews["001"]?.id).toBe("in 001");
    // The chat's messages were dropped from memory, and now one arrives. loadChat must not take
    // that single message for the whole chat, but read the older one as well.
    await store().append(message("later", { chatId: "001" }));
    await store().loadChat("001");
    expect(shown("001")).toEqual(["in 001", "later"]);
  });

  test("of a chat that was never opened no more than a page is in memory", async () => {
    for (const id of idsFrom(0, 60)) await store().append(message(id));
    expect(shown()).toEqual(idsFrom(10, 50));
    // An append with a known id replaces the message in its place. It neither adds a row nor
    // pushes "010" off the page.
    await store().append(message("030", { body: "edited" }));
    expect(shown()).toEqual(idsFrom(10, 50));
  });

  test("the chat list gets previews, pins and drafts of chats that were never opened", async () => {
    await saveMessage(message("old", { pinned: true }));
    await saveMessage(message("last", { createdAt: 2000 }));
    // The newest by time, but expired since 1970. The preview has to pass over it to "last".
    await saveMessage(message("gone", { createdAt: 3000, expiresAt: 1 }));
    await saveMessage(message("other", { chatId: "b" }));
    await setChatDraft("b", "not sent yet");
    await store().loadChatList();
    expect(store()).toMatchObject({
      previews: { chat: { id: "last", body: "text of last" }, b: { id: "other" } },
      pinnedMsg: { chat: { id: "old" } },
      drafts: { b: "not sent yet" },
      byChat: {},
    });
    const { chat } = store().previews;
    await store().loadChatList();
    // The very same object, not just an equal one: a second load that finds nothing new gives
    // those who watch the preview no reason to draw again.
    expect(store().previews.chat).toBe(chat);
  });
});

test("an answer comes with what it answers, however far back, and follows its deletion", async () => {
  await fill(300);
  await saveMessage(message("elsewhere", { chatId: "other", body: "not yours" }));
  await saveMessage(message("answer", { createdAt: 1e6, replyToId: "007" }));
  // The id that is answered exists, but in another chat. It must not be brought in, or an answer
  // could show text from elsewhere.
  await saveMessage(message("sly", { createdAt: 1e6, replyToId: "elsewhere" }));
  await store().loadChat("chat");
  // "007" is far above the loaded page. It is kept in aside, apart from the list, where it would
  // look like a neighbour of messages it is hundreds away from.
  expect([...(store().aside.chat?.keys() ?? [])]).toEqual(["007"]);
  await store().appendReceived(message("next", { createdAt: 2e6, replyToId: "008" }));
  await vi.waitFor(() => expect(store().aside.chat?.get("008")?.body).toBe("text of 008"));
  await store().remoteDelete("chat", "007", "chat");
  expect(store().aside.chat?.get("007")).toMatchObject({ deleted: true, body: "" });
  // A plain object used as a lookup table would find the inherited function of this name and take
  // it for a message.
  expect(findShown(store(), "chat", "constructor")).toBeUndefined(); // peers choose the ids
});

test("what disappears or is deleted unread isn't counted any more", async () => {
  await store().appendReceived(message("short", { expiresAt: Date.now() + 60_000 }));
  await store().appendReceived(message("withdrawn", { createdAt: 2000 }));
  await store().appendReceived(message("stays", { createdAt: 3000 }));
  // The first unread is the oldest of the three, at 1000. Once it has gone, the mark has to move
  // on to what is left.
  expect(store()).toMatchObject({ unreadCounts: { chat: 3 }, firstUnread: { chat: "short" } });
  await store().remoteDelete("chat", "withdrawn", "chat");
  expect(store().unreadCounts.chat).toBe(2);
  // 61 seconds on, the message that had 60 is over. pruneExpired is called again in each round
  // below, so the test doesn't hang on the first call noticing the new time.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 61_000 });
  await vi.waitFor(() => {
    store().pruneExpired();
    expect(store()).toMatchObject({ unreadCounts: { chat: 1 }, firstUnread: { chat: "stays" } });
  });
});

test("an unread message that goes with another chat isn't counted any more", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: 10_000 });
  await store().appendReceived(message("m", { expiresAt: 11_000 }));
  await store().append(message("other", { chatId: "b" }));
  // Nothing is due at 10_000. The empty withDb call after it lets the database finish what this
  // may have started before the clock moves.
  store().pruneExpired();
  await withDb(() => {});
  vi.setSystemTime(11_000);
  // Clearing "b" also removes the expired row of the other chat from the database. The count of
  // "chat" has to fall even though nobody touched that chat.
  await store().clearChat("b");
  expect(await getMessage("m")).toBeNull();
  await vi.waitFor(() => {
    store().pruneExpired();
    expect(store().unreadCounts.chat).toBe(0);
  });
});

test("a search in a chat finds what isn't loaded", async () => {
  await fill(300);
  await saveMessage(message("first", { createdAt: -1, body: "A needle" }));
  await saveMessage(message("gone", { createdAt: -1, body: "needle", deleted: true }));
  await saveMessage(message("elsewhere", { chatId: "b", body: "needle" }));
  await saveMessage(message("once", { body: "[viewonce]\nneedle" }));
  await store().append(message("last", { createdAt: 1e6, body: "needles" }));
  const found = await store().searchChat("chat", "Needle");
  // Upper and lower case are the same, and part of a word is enough: "Needle" finds "A needle" and
  // "needles". Deleted and view-once messages are passed over, and the oldest match comes first.
  expect(found.map(({ id }) => id)).toEqual(["first", "last"]);
  // A search that was called off gives an empty list and doesn't reject.
  expect(await store().searchChat("chat", "needle", AbortSignal.abort())).toEqual([]);
});

describe("arrivals", () => {
  test("count as unread unless their chat is open", async () => {
    getActiveChatNotificationId.register(() => "open");
    await store().appendReceived(message("a", { chatId: "open" }));
    await store().appendReceived(message("a2", { chatId: "open" }));
    expect(shown("open")).toEqual(["a", "a2"]);
    await store().appendReceived(message("b"));
    await store().append(message("c", { type: "call" }));
    await store().append(message("d", { direction: "out" }));
    // "b" and the call make two; the message sent by the user adds nothing. The open chat has an
    // entry of 0 in memory, while the database reports only chats with something unread.
    expect(store().unreadCounts).toEqual({ open: 0, chat: 2 });
    expect(await getAllUnreadCounts()).toEqual({ chat: 2 });
    await store().markRead("chat");
    expect(store().unreadCounts.chat).toBe(0);
    expect(await getAllUnreadCounts()).toEqual({});
  });

  test("of a known id change nothing", async () => {
    await store().append(message("m", { direction: "out", body: "mine" }));
    // The sender chooses the id, so an arrival could name one of the user's own messages. The
    // first one stays as it is, and the unread count isn't raised.
    expect(await store().appendReceived(message("m", { body: "theirs" }))).toBe("known");
    expect(store().byChat.chat).toHaveLength(1);
    expect(store().unreadCounts).toEqual({});
    expect(await getMessage("m")).toMatchObject({ body: "mine" });
  });

  test("that can't be stored are not shown", async () => {
    // The trigger makes each insert fail, as a full disk would. It tells whether the store shows a
    // message before it is stored: then byChat or previews would keep something the database never
    // got.
    await withDb((db) =>
      db.execute(`CREATE TRIGGER full BEFORE INSERT ON messages BEGIN
        SELECT RAISE(ABORT, 'disk full'); END`),
    );
    await expect(store().appendReceived(message("m"))).rejects.toThrow("disk full");
    await expect(store().append(message("m"))).rejects.toThrow("disk full");
    // beforeEach empties tables but drops no trigger, so with this one left the inserts of later
    // tests would fail too.
    await withDb((db) => db.execute("DROP TRIGGER full"));
    expect(store()).toMatchObject({ byChat: {}, previews: {}, unreadCounts: {} });
    expect(await getAllUnreadCounts()).toEqual({});
  });

  test("bring a hidden chat back", async () => {
    const contact = { publicKeyB64: "k", name: "Ana", verified: false, addedAt: 1, hidden: true };
    await saveContact({ orvelId: "chat", ...contact });
    await useContacts.getState().hydrate();
    await store().append(message("m", { direction: "out" }));
    // The contact is changed after the message was added, and append doesn't wait for it. A
    // message of the user's own is enough to bring the chat back.
    await vi.waitFor(() => expect(useContacts.getState().get("chat")?.hidden).toBe(false));
  });

  describe("of clocks that differ", () => {
    const MINUTE = 60_000;
    // Twelve hours in milliseconds. The tests count in minutes from here: at(2) is 43_320_000.
    const NOON = 43_200_000;
    const at = (minutes: number) => ({ createdAt: NOON + minutes * MINUTE });
    /** The chat as it is shown, now and after a restart. */
    const shownTwice = async () => {
      // Taken before the restart throws it away. Times are compared along with ids, because an
      // order that exists only in memory would be another one after the next start.
      const { chat } = store().byChat;
      const preview = store().previews.chat;
      restart();
      await store().loadChat("chat");
      expect(chat?.map(({ id, createdAt }) => [id, createdAt])).toEqual(
        store().byChat.chat?.map(({ id, createdAt }) => [id, createdAt]),
      );
      expect(preview?.id).toBe(store().previews.chat?.id);
      return shown();
    };

    test.each(["opened", "never opened"])("stay in order in a chat that was %s", async (state) => {
      if (state === "opened") await store().loadChat("chat");
      await store().append(message("question", { direction: "out", ...at(2) }));
      // The answer's clock is two minutes behind the question's, yet it has to stand below it.
      // Both answers carry the same time and keep the order in which they came.
      await Promise.all([
        store().appendReceived(message("answer", at(0))),
        store().appendReceived(message("and more", at(0))),
      ]);
      await store().append(message("thanks", { direction: "out", ...at(1) }));
      // The same id again, as an edit. The message must keep its place at the top and not move
      // below what was written since.
      await store().append(message("question", { direction: "out", ...at(2), body: "edited" }));
      expect(await shownTwice()).toEqual(["question", "answer", "and more", "thanks"]);
    });

    test("have their own time when they come late, or differ by more than minutes", async () => {
      await store().append(message("first", at(-1)));
      await store().append(message("question", { direction: "out", ...at(2) }));
      // Marked as late, it keeps its own time and goes between -1 and 2. "answer" at 1 has no such
      // mark, and is put below the question at 2.
      await store().appendReceived(message("late", at(0)), undefined, true);
      // A day is too much for clocks that are merely a little apart. The message keeps its time
      // and stands above all others, and the next one follows it there.
      await store().append(message("a day back", { direction: "out", ...at(-24 * 60) }));
      await store().append(message("on that day", { direction: "out", ...at(1 - 24 * 60) }));
      await store().appendReceived(message("answer", at(1)));
      expect(await shownTwice()).toEqual([
        ...["a day back", "on that day"],
        ...["first", "late", "question", "answer"],
      ]);
    });

    test("come back from the future on screen, too, and disappear in time", async () => {
      const now = Date.now();
      await store().loadChat("chat");
      // Created an hour ahead, to disappear a minute after that. Bringing it back has to move both
      // times by the same hour: it then expires at now + MINUTE and still has its minute.
      const ahead = { createdAt: now + 60 * MINUTE, expiresAt: now + 61 * MINUTE };
      await store().append(message("question", { direction: "out", ...ahead }));
      await bringBackFromFuture(now);
      // bringBackFromFuture works on the database. Preview and page are read again so that memory
      // has the corrected times before the answer is placed by them.
      await store().refreshPreview("chat");
      await store().loadNewest("chat");
      await store().appendReceived(message("answer", { createdAt: now + 1000 }));
      expect(store().byChat.chat?.[0]).toMatchObject({ id: "question", expiresAt: now + MINUTE });
      expect(await shownTwice()).toEqual(["question", "answer"]);
    });

    test("don't tear a gap into what is loaded", async () => {
      await fill(200);
      await store().loadChat("chat");
      await store().appendReceived(message("late", { createdAt: 10_500 }), undefined, true);
      // At 10_500 it belongs far above "150", the first one loaded. Shown now, it would seem to
      // come right before that one, so it waits until its own surroundings are loaded.
      expect(shown()).toEqual(idsFrom(150, 50));
      await store().loadAround("chat", "011");
      expect(shown()).toContain("late");
      await store().appendReceived(message("late too", { createdAt: 12_500 }), undefined, true);
      // This time 12_500 lies within what is loaded around "011", so the message is shown at once.
      expect(shown()).toContain("late too");
      while (store().hasNewer.chat) await store().loadNewer("chat");
      while (store().hasOlder.chat) await store().loadOlder("chat");
      // Nine messages, "000" to "008", come before this slice. With the two late ones the chat has
      // 202, so none was lost or doubled where the pages meet.
      expect(shown().slice(9, 16)).toEqual(["009", "010", "late", "011", "012", "late too", "013"]);
      expect(shown()).toHaveLength(202);
    });
  });

  test("draw only their own chat anew", async () => {
    await store().append(message("a"));
    await store().append(message("b", { chatId: "b" }));
    const { byChat, previews } = store();
    await store().append(message("c", { chatId: "b" }));
    await store().updateDelivery("b", "c", "read");
    // toBe asks for the same array and the same object. A change in "b" that copied the other
    // chats as well would make each of them draw again.
    expect(store().byChat.chat).toBe(byChat.chat);
    expect(store().previews.chat).toBe(previews.chat);
  });
});

describe("changes", () => {
  test("reach messages that aren't loaded", async () => {
    await fill(60);
    // This replaces the first message of fill by one that was sent and pinned. The page begins at
    // "010", so the changes below have to reach it in the database.
    await saveMessage(message("000", { direction: "out", createdAt: 0, pinned: true }));
    await store().loadChat("chat");
    expect(shown()).not.toContain("000");
    await store().updateDelivery("chat", "000", "delivered");
    await store().updateDelivery("chat", "000", "sent");
    await store().toggleStar("chat", "000");
    // Both change the reactions of one row. If each started from the state before the other, only
    // one of "a" and "b" would be left.
    await Promise.all([
      store().toggleReaction("chat", "000", "👍", "a"),
      store().toggleReaction("chat", "000", "👍", "b"),
    ]);
    expect(await getMessage("000")).toMatchObject({
      deliveryStatus: "delivered",
      starred: true,
      reactions: { "👍": ["a", "b"] },
    });
    // A chat has one pin. Setting it on "059" takes it from "000", though that one isn't in
    // memory.
    await store().togglePin("chat", "059");
    expect(await getMessage("000")).toMatchObject({ pinned: false });
    expect(store().pinnedMsg.chat).toMatchObject({ id: "059", pinned: true });
    await store().togglePin("chat", "059");
    expect(store().pinnedMsg.chat).toBeNull();
    expect(store().byChat.chat?.some(({ pinned }) => pinned)).toBe(false);
  });

  test("move a status on in memory as in the database, and only forward", async () => {
    await store().append(message("m", { direction: "out", deliveryStatus: "pending" }));
    // "failed" can still become "sent", but the second "pending" and the last "failed" come after
    // something better and are ignored. Memory and database must decide alike, or a restart would
    // show another status.
    for (const status of ["failed", "sent", "pending", "delivered", "failed"] as const) {
      await store().updateDelivery("chat", "m", status);
    }
    expect(store().byChat.chat?.[0]).toMatchObject({ deliveryStatus: "delivered" });
    expect(await getMessage("m")).toMatchObject({ deliveryStatus: "delivered" });
  });

  test("a reaction given twice is taken back", async () => {
    await store().append(message("m"));
    await store().toggleReaction("chat", "m", "👍");
    expect(store().byChat.chat?.[0]?.reactions).toEqual({ "👍": ["self"] });
    await store().toggleReaction("chat", "m", "👍");
    // The emoji goes along with its last reaction; an empty list under it would not equal {}.
    expect(store().byChat.chat?.[0]?.reactions).toEqual({});
  });

  test.each(["softDelete", "remoteDelete"] as const)(
    "%s empties the message wherever it is shown",
    async (action) => {
      await store().append(message("m"));
      await store().togglePin("chat", "m");
      if (action === "remoteDelete") {
        // The message was sent by "chat". A deletion in the name of somebody else must leave it as
        // it is.
        await store().remoteDelete("chat", "m", "mallory");
        expect(store().byChat.chat?.[0]?.deleted).toBeFalsy();
      }
      await store()[action]("chat", "m", "chat");
      const { byChat, previews, pinnedMsg } = store();
      // The list, the preview and the pin can each hold the message. One that was left out would
      // go on showing the deleted text.
      for (const place of [byChat.chat?.[0], previews.chat, pinnedMsg.chat]) {
        expect(place).toMatchObject({ deleted: true, body: "" });
      }
      expect(await getMessage("m")).toMatchObject({ deleted: true, body: "" });
    },
  );
});

test("an expired message goes everywhere, with its media", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: 10_000 });
  const photo = `${files.documentDirectory}media/photo.jpg`;
  // A real file of one byte, so that its removal can be seen on disk.
  await files.writeBytes(photo, new Uint8Array(1));
  await store().append(message("stays", { createdAt: 1 }));
  await store().append(message("short", { createdAt: 2, expiresAt: 12_000, mediaUri: photo }));
  await store().togglePin("chat", "short");
  vi.setSystemTime(11_999);
  store().pruneExpired();
  // At 11_999, one millisecond before its end, the message is still there. At 12_000 itself it
  // counts as expired.
  expect(shown()).toEqual(["stays", "short"]);
  await withDb(() => {}); // the deletion of that second
  vi.setSystemTime(12_000);
  await vi.waitFor(() => {
    store().pruneExpired();
    expect(store().previews.chat?.id).toBe("stays");
  });
  expect(shown()).toEqual(["stays"]);
  expect(store().pinnedMsg.chat).toBeNull();
  expect(await getMessage("short")).toBeNull();
  // The file may go later than the row, so it is looked for until it has gone.
  await vi.waitFor(async () => expect((await files.info(photo)).exists).toBe(false));
});

describe("a cleared chat", () => {
  test("keeps the session, the timer and what comes meanwhile", async () => {
    await saveRatchetSession("chat", "session");
    await store().saveDraft("chat", " draft ");
    await store().setChatEphemeralTimer("chat", 30);
    await store().append(message("old"));
    await store().loadChat("chat");
    // Not awaited on purpose: the next message comes while the clearing is under way. Only what
    // was there when it began may go, in memory as in the database.
    const clearing = store().clearChat("chat");
    await store().appendReceived(message("new"));
    await clearing;
    expect(shown()).toEqual(["new"]);
    expect(store()).toMatchObject({ previews: { chat: { id: "new" } }, unreadCounts: { chat: 1 } });
    expect(store().drafts).toEqual({});
    expect([await getChatDraft("chat"), await getAllUnreadCounts()]).toEqual([null, { chat: 1 }]);
    expect(await loadRatchetSession("chat")).toBe("session");
    expect((await store().loadChat("chat")).map(({ id }) => id)).toEqual(["new"]);

    const timers = async () => [
      store().getEphemeralTimer("chat"),
      await getChatEphemeralTimer("chat"),
    ];
    expect(await timers()).toEqual([30, 30]);
    await store().clearChat("chat", { keepsTimer: false }); // nobody is left to write to
    expect(await timers()).toEqual([0, 0]);
  });
});

test("drafts and timers are there after a restart", async () => {
  await store().saveDraft("chat", " half a sentence ");
  await store().saveDraft("b", "x");
  // A draft of nothing but spaces removes the one before. Without that, "x" would be back after
  // the restart.
  await store().saveDraft("b", "  ");
  await store().setChatEphemeralTimer("chat", 30);
  restart();
  await Promise.all([store().loadChatList(), store().loadAllEphemeralTimers()]);
  expect(store().drafts).toEqual({ chat: "half a sentence" });
  expect(store().getEphemeralTimer("chat")).toBe(30);
});

describe("duress mode", () => {
  test("shows and changes the decoy's chats, and leaves the database alone", async () => {
    await store().append(message("real"));
    // Taken before duress mode begins, and compared with the tables once everything below was done
    // in the decoy.
    const before = await allRows();
    restart();
    setDuress(true);
    const { contacts } = await getOrCreateDecoyBlob();
    const chatId = contacts[0]?.orvelId ?? "";
    await store().loadChatList();
    expect(Object.keys(store().previews)).toHaveLength(5);
    await store().append(message("typed", { chatId, direction: "out" }));
    await store().togglePin(chatId, "typed");
    await store().softDelete(chatId, "decoy-0-0");
    await store().remoteDelete(chatId, "decoy-0-1", chatId);
    await store().saveDraft(chatId, "draft");
    await store().markRead(chatId);
    // The id of a real message, asked for in a decoy chat. The list further down shows that it
    // isn't brought in.
    await store().loadAround(chatId, "real");
    // The real message has "text of real" as its body. Finding only "typed" proves that the search
    // doesn't reach the database.
    expect(await store().search("text of")).toMatchObject([{ id: "typed" }]);
    await store().append(message("to a group", { chatId: "group_1", direction: "out" }));
    expect(await store().search("to a group")).toMatchObject([{ id: "to a group" }]);
    expect(await store().searchChat(chatId, "text of")).toMatchObject([{ id: "typed" }]);
    expect(await store().searchChat("chat", "text of")).toEqual([]);
    // Deleted messages keep their place in the list. Of the two, only the one from softDelete is
    // marked as deleted below.
    expect(shown(chatId)).toEqual(["decoy-0-0", "decoy-0-1", "decoy-0-2", "typed"]);
    expect(store().byChat[chatId]?.map((m) => Boolean(m.deleted))).toEqual([
      true,
      false,
      false,
      false,
    ]);
    await store().clearChat(chatId);
    expect(await store().loadChat(chatId)).toEqual([]);
    // Rejected and not quietly dropped: whoever delivers it learns that it wasn't stored.
    await expect(store().appendReceived(message("late"))).rejects.toThrow("duress_mode");

    setDuress(false);
    expect(await allRows()).toEqual(before);
  });

  test("doesn't show what was still being read or stored when it began", async () => {
    await saveMessage(message("real"));
    // Both reads and the arrival are started before duress mode begins, and end during it. Each
    // has to look at the mode again when it has its result, not just at the start.
    const reading = [store().loadChat("chat"), store().loadChatList()];
    const storing = store().appendReceived(message("new"));
    setDuress(true);
    await Promise.all(reading);
    await expect(storing).rejects.toThrow("not available"); // the envelope comes again
    expect(store()).toMatchObject({ byChat: {}, previews: {}, unreadCounts: {} });
    setDuress(false);
    // Back in the real profile, the arrival isn't in the database either, which agrees with the
    // rejection.
    expect(await getMessage("new")).toBeNull();
  });
});
