/*
 * Types, taps and sends in the built app while it is busy or drawing, and checks that no letter is
 * lost, doubled or brought back. Two views are compared: what the phone's field holds, through
 * `keyboard`, and what the app has stored, through its stores. Tests share one app, but beforeEach
 * opens a chat with a new contact, so its messages start empty. Groups, scheduled posts and
 * settings do carry over, which makes the order of some tests matter.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { createIdentity } from "@/crypto/identity";
import type { useNavigation } from "@/shell/navigation";
import type { useChannels } from "@/store/channels";
import type { useContacts } from "@/store/contacts";
import type { useGroups } from "@/store/groups";
import type { setPIN } from "@/store/lock/pin";
import type { useMessages } from "@/store/messages";
import type { usePreferences } from "@/store/preferences";
import type { useScheduledMessages } from "@/store/scheduledMessages";
import type { Contact } from "@/types/contact";
import { until } from "../phones/until";
import type { AndroidApp } from "./phone";
import { settled, shows, startOnline, takeIdentity } from "./started";

/** What is typed and tapped while a slow phone is still drawing. */

const BUSY_MS = 50;
const FIELD = "Message field";

let app: AndroidApp;
beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
});

let chatId: string;
let emil: Contact;
// The key pair is new each time, and so is the chat's id, though the name stays "Emil".
beforeEach(async () => {
  const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
  const contacts = app.inApp<typeof useContacts>("useContacts").getState();
  const { contact } = await contacts.addFromQR(orvelId, publicKeyB64, "Emil");
  emil = contact;
  chatId = contact.orvelId;
  goTo({ stack: [{ name: "chat", contact }] });
});

const goTo = (place: Partial<ReturnType<typeof useNavigation.getState>>): void =>
  app.inApp<typeof useNavigation>("useNavigation").setState(place);
/**
 * Takes the texts in the order in which they are stored.
 */
async function sends(...texts: string[]): Promise<void> {
  const { getState } = app.inApp<typeof useMessages>("useMessages");
  const sent = () => (getState().byChat[chatId] ?? []).map(({ body }) => body);
  // Waits for at least that many, so that one sent twice is reported by the comparison below and
  // doesn't keep the wait going.
  await until(() => sent().length >= texts.length);
  expect(sent()).toEqual(texts);
}

/** A page that has just come takes no touch. */
const write = (field = FIELD) =>
  until(() => {
    // Touched again at each try until the keyboard belongs to the field, since an early touch has
    // no effect.
    if (app.words().includes(field)) app.touch(field);
    return app.keyboard()?.field === field;
  });
/** What the phone shows in the field. */
const shownIs = (text: string) => until(() => app.keyboard()?.text === text);

test("texts that are typed and sent while the phone is busy arrive whole and once", async () => {
  await write();
  app.whileBusy(BUSY_MS, () => {
    app.type("I can't come");
    app.touch("Send message");
    // The field was already sent, so this second tap must add nothing. The texts that arrive are
    // one from the button and one from the return key, while "So" stays in the field.
    app.touch("Send message");
    app.type("Hi");
    app.pressReturn();
    app.type("So");
  });
  await shownIs("So");
  await sends("I can't come", "Hi");
});

test("what is typed before the phone has emptied the field is all that goes out next", async () => {
  await write();
  app.type("Yes");
  // Set up before the tap, because the drawing that it waits for is the one the tap causes.
  app.whileDrawing(() => app.type("Y"));
  app.touch("Send message");
  await shownIs("Y");
  // Together with the "Y" from the drawing this makes "Yes" again. Being equal to the last text
  // mustn't get it taken for a leftover.
  app.type("es"); // the same once more, in a field that was emptied
  app.touch("Send message");
  await shownIs("");
  await sends("Yes", "Yes");
});

test("a word that the keyboard corrects too late doesn't bring the text back", async () => {
  await write();
  app.type("See you tomorow");
  app.whileDrawing(() => {
    // Aims at a word that has just been sent, so the field must not get the old text back with the
    // new spelling.
    app.correct("tomorrow");
    app.type("Ok");
  });
  app.touch("Send message");
  await shownIs("Ok");
  app.touch("Send message");
  // The first text keeps its misspelling, as it had left before the correction came.
  await sends("See you tomorow", "Ok");
});

test("a text that was sent with the cursor in front takes no letters from the next", async () => {
  await write();
  app.type("Hello");
  // The cursor's place belongs to the old text. Were it kept, the next one would be typed around
  // it.
  app.moveCursor(0);
  app.touch("Send message");
  await shownIs("");
  app.type("Hi");
  app.touch("Send message");
  await sends("Hello", "Hi");
});

test("a text that can't be sent is back, whatever is typed meanwhile", async () => {
  // Neither the id nor the key is a real one, so sending to this contact fails.
  goTo({ stack: [{ name: "chat", contact: { ...emil, orvelId: "nobody", publicKeyB64: "?" } }] });
  await write();
  app.type("Hello");
  // At the second drawing it is put back.
  app.whileDrawing(() => app.whileDrawing(() => app.type("x")));
  app.touch("Send message");
  // The returned text comes first and what was typed meanwhile follows on a line of its own, so
  // neither replaces the other.
  await shownIs("Hello\nx");
  await shows(app, "Error sending");
  // Closes the message, which would otherwise lie over the page of the next test.
  app.press("OK");
});

test("whoever holds the send button at once sends nothing yet", async () => {
  await write();
  app.type("Later");
  // Held right after typing, before the app need have drawn the text.
  await app.hold("Send message", 600);
  await shows(app, "Schedule message");
  // The text is still in the field, so the hold wasn't taken for a tap as well.
  expect(app.keyboard()?.text).toBe("Later");
  app.press("Cancel");
});

test("a draft goes out with the keyboard closed, and what is written after it is whole", async () => {
  const { saveDraft } = app.inApp<typeof useMessages>("useMessages").getState();
  // The chat is left before the draft is saved, so that the page reads it when it opens anew.
  goTo({ stack: [] });
  await saveDraft(chatId, "Tea?");
  goTo({ stack: [{ name: "chat", contact: emil }] });
  // Ends when a field has the keyboard and is empty. Until then the button is touched whenever the
  // draft is on screen, as a page that has just come may ignore the first touch.
  await until(() => {
    if (app.texts().includes("Tea?")) app.touch("Send message");
    return app.keyboard()?.text === "";
  });
  app.type("Tea");
  app.touch("Send message");
  await sends("Tea?", "Tea");
});

test("a PIN that is typed while the phone is busy opens it", async () => {
  await app.inApp<typeof setPIN>("setPIN")("1234");
  const preferences = app.inApp<typeof usePreferences>("usePreferences").getState();
  await preferences.set("appLockEnabled", true);
  app.emit("appStateDidChange", { app_state: "background" });
  app.emit("appStateDidChange", { app_state: "active" });
  await shows(app, "Enter your PIN");
  app.whileBusy(BUSY_MS, () => {
    // Four digits without a pause, so the later ones come before the app has drawn the earlier
    // ones.
    for (const digit of "1234") app.touch(digit);
  });
  await until(() => !app.texts().includes("Enter your PIN"));
  // The app is shared, and with the lock left on later tests could be stopped by it.
  await preferences.set("appLockEnabled", false);
});

test("two taps make one group, with the name that was typed last", async () => {
  goTo({ tab: "groups", stack: [] });
  const nameHint = "E.g. Beta Cell, Development…";
  // Touched until the form is there, which its hint shows.
  await until(() => {
    app.touch("New group");
    return app.words().includes(nameHint);
  });
  app.touch("Emil");
  app.touch(nameHint);
  app.whileBusy(BUSY_MS, () => {
    app.type("Chess");
    app.touch("Create group");
    // Comes before the first tap's result can be drawn, so the button still looks ready.
    app.touch("Create group");
  });
  const { getState } = app.inApp<typeof useGroups>("useGroups");
  await until(() => getState().groups.length > 0);
  await shows(app, "Group created");
  // Holds because no earlier test makes a group. Tests that do have to stay below this one.
  expect(getState().groups.map(({ name }) => name)).toEqual(["Chess"]);
  expect(app.errors).toEqual([]);
});

/** Opens a page. Gives what leads to the field there, and the name as it is stored. */
type OpenPage = () => Promise<{ leadsToField: string; name: () => string | null | undefined }>;

const openGroup: OpenPage = async () => {
  const { getState } = app.inApp<typeof useGroups>("useGroups");
  const group = await getState().createGroup("Chess", [], "#05b875");
  goTo({ stack: [{ name: "groupadmin", group }] });
  // Looks the group up anew at each call, since `group` is the state from its creation.
  const name = () => getState().groups.find(({ id }) => id === group.id)?.name;
  return { leadsToField: "Chess", name };
};
const openContact: OpenPage = async () => {
  goTo({ stack: [{ name: "contact", contact: emil }] });
  const { getState } = app.inApp<typeof useContacts>("useContacts");
  // The nickname is what saving changes, and the contact's own name stays as it was.
  return { leadsToField: "Nickname", name: () => getState().get(chatId)?.nickname };
};

test.each([
  ["a group", openGroup, "Confirm", "Chess Club"],
  ["a contact", openContact, "Save", "Emil Club"],
])("%s gets the whole name that was typed and saved in one go", async (_, open, save, whole) => {
  // The field already holds the old name, so typing " Club" turns "Chess" into "Chess Club", and
  // "Emil" into "Emil Club".
  const { leadsToField, name } = await open();
  await until(() => {
    // Touched only while no keyboard is up, so that the cursor isn't moved once the field has it.
    if (!app.keyboard() && app.texts().includes(leadsToField)) app.touch(leadsToField);
    return app.keyboard();
  });
  await settled();
  app.whileBusy(BUSY_MS, () => {
    app.type(" Club");
    app.touch(save);
  });
  // A name saved too early would lack the end, and the wait would run out.
  await until(() => name() === whole);
});

/** Opens a page. Gives its field, its button, and what has left or waits to. */
type OpenComposer = () => Promise<{ field: string; button: string; sent: () => unknown[] }>;

const openList: OpenComposer = async () => {
  // Handed to the page without being stored. Its one member is the chat's contact, so what is sent
  // shows up in that chat.
  const list = { id: "list", name: "Friends", members: [chatId], createdAt: 0 };
  goTo({ stack: [{ name: "broadcast", list }] });
  const { getState } = app.inApp<typeof useMessages>("useMessages");
  const sent = () => getState().byChat[chatId] ?? [];
  return { field: "Broadcast message", button: "Send to 1 member", sent };
};
const openPosts: OpenComposer = async () => {
  const group = await app
    .inApp<typeof useGroups>("useGroups")
    .getState()
    .createGroup("Chess", [], "#05b875");
  goTo({ stack: [{ name: "groupPosts", group }] });
  const { getState } = app.inApp<typeof useScheduledMessages>("useScheduledMessages");
  return {
    field: "Write the announcement…",
    button: "Schedule post",
    // Posts wait here until their time, from whatever group they are. The test counts on finding
    // none from before.
    sent: () => getState().scheduled,
  };
};
/**
 * Without the type OpenComposer, so that the last but one test can use the channelId as well.
 */
const openChannel = async () => {
  const { getState } = app.inApp<typeof useChannels>("useChannels");
  // The chat's id is new for each test, and so the channel's name is too.
  const draft = { name: `News for ${chatId}`, description: "", channelType: "open" } as const;
  const created = await getState().createChannel(draft);
  if (!created.ok) throw new Error(created.error);
  const { channelId } = created;
  goTo({ stack: [{ name: "channelFeed", channelId }] });
  return {
    channelId,
    field: "Post to the channel…",
    button: "Send — long-press to schedule",
    sent: () => getState().feeds[channelId] ?? [],
  };
};

test.each([
  ["list", openList],
  ["group's posts", openPosts],
  ["channel", openChannel],
])("what is typed for a %s and sent in one go leaves once", async (_, open) => {
  const { field, button, sent } = await open();
  await write(field);
  await settled();
  app.whileBusy(BUSY_MS, () => {
    app.type("Hi");
    app.touch(button);
    app.touch(button);
  });
  await until(() => sent().length > 0);
  // Time for a second copy to arrive, without which the count below would prove little.
  await settled();
  expect(sent()).toHaveLength(1);
  expect(app.errors).toEqual([]);
});

test("what is typed behind a post on its way is the next one, also while that arrives", async () => {
  const { channelId, field, button, sent } = await openChannel();
  await write(field);
  app.type("Hi");
  const { getState } = app.inApp<typeof useMessages>("useMessages");
  // Looks at the draft that the app keeps for the channel, which begins with "Hi" until the post
  // has left the field.
  const isInField = () => getState().drafts[channelId]?.startsWith("Hi");
  // The tap waits for the draft, so that `isInField` tells later when the text is gone, and not
  // that it hasn't come yet.
  await until(isInField);
  app.touch(button);
  let typed = "";
  const typeAtEachDrawing = () =>
    app.whileDrawing(() => {
      app.type("x");
      typed += "x";
      // Asks for the next drawing from within this one, and stops at the first that finds the sent
      // text gone.
      if (isInField()) typeAtEachDrawing();
    });
  const stop = app.inApp<typeof useChannels>("useChannels").subscribe(() => {
    // Other changes of the store come by too. The first that finds a post in the feed starts the
    // typing.
    if (sent().length === 0) return;
    // Ends the listening before the typing begins, or a later change would start a second chain of
    // letters.
    stop();
    typeAtEachDrawing();
  });
  // An empty `typed` doesn't count. After three drawings, for example, the field has to hold "xxx"
  // and no "Hi" before it.
  await until(() => typed && app.keyboard()?.text === typed);
});

test("a member who is named while the phone is busy stands behind all that was typed", async () => {
  const { getState } = app.inApp<typeof useGroups>("useGroups");
  const group = await getState().createGroup("Chess", [chatId], "#05b875");
  goTo({ stack: [{ name: "groupChat", group }] });
  await write();
  app.type("@");
  await shows(app, "@Emil");
  app.whileBusy(BUSY_MS, () => {
    // Puts "Hi " in front of the "@", which makes "Hi @". The name must then replace the "@" where
    // it stands now, not where it stood when the list was drawn.
    app.moveCursor(0);
    app.type("Hi ");
    app.touch("@Emil");
  });
  // Wants the greeting first, then the name, and one space at the end for what is typed next.
  await until(() => /^Hi @.+ $/.test(app.keyboard()?.text ?? ""));
});
