/*
 * Damages a real backup in many ways, restores it and checks that the app still starts and draws
 * its screens. The phone is first filled and its payload built; then come files with one damaged
 * part, which may be refused, and last a file full of damaged records, which must be accepted.
 * After that the database is restarted, the stores are read again, and the screens are drawn from
 * what was stored. The rounds share one phone, so the later ones meet whatever the earlier ones
 * left behind.
 */
import { render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { type BackupEnvelope, decryptBackup, type OpenedBackup } from "@/crypto/backup";
import { createIdentity } from "@/crypto/identity";
import { loadMessagesByChat, restartDb } from "@/db/local";
import { Bubble } from "@/screens/chats/bubble/Bubble";
import { HomeScreen } from "@/screens/chats/HomeScreen";
import { ContactDetailScreen } from "@/screens/contacts/ContactDetailScreen";
import { GroupAdminScreen } from "@/screens/groups/GroupAdminScreen";
import { GroupsScreen } from "@/screens/groups/GroupsScreen";
import { restoreBackup } from "@/store/backup";
import { buildPayload } from "@/store/backup/payload";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { VAULT_LIGHT } from "@/theme";
import { homeLeads } from "../../../../test/homeLeads";
import { addPerson, Phone, renderScreen } from "../../../../test/renderScreen";
import { KeysScreen } from "../KeysScreen";
import { NotificationsScreen } from "../NotificationsScreen";

// With spy, the module keeps its real functions, and a test can replace single calls, as restore
// does.
vi.mock("@/crypto/backup", { spy: true }); // its key takes long to derive

const nothing = () => {};

type Fields = Record<string, unknown>;

/** Once for each field, with that one damaged, and every time as another record. */
const damagedIn = <T extends object>(make: () => T, value: unknown): Fields[] =>
  Object.keys(make()).map((field) => ({ ...make(), [field]: value }));

/**
 * All fields damaged at once, for the profile and the preferences, of which a file has one each.
 */
const damagedAll = (record: object, value: unknown): Fields =>
  Object.fromEntries(Object.keys(record).map((field) => [field, value]));

/**
 * Goes through the real restoreBackup, with only the decryption replaced.
 */
async function restore(file: object): Promise<void> {
  // The round trip through JSON gives what a file could really hold: undefined fields vanish, and
  // the result is a copy, so a restore can't change the payload that the next round is built from.
  const opened: OpenedBackup = JSON.parse(JSON.stringify(file));
  // Holds for one call, so it must be set anew before each restore.
  vi.mocked(decryptBackup).mockResolvedValueOnce(opened);
  await restoreBackup({} as BackupEnvelope, "", async () => true);
}

/**
 * Leaves one contact, one message and one group, as the test needs a sound sample of each. Gives
 * back the contact's id, which is also the id of the chat.
 */
async function preparePhone(): Promise<string> {
  const ben = await addPerson("Ben");
  const message = { id: "sound", chatId: ben.orvelId, direction: "in", body: "hi", createdAt: 1 };
  // direction is given again because in the constant above its type has widened to string, while
  // append wants the literal.
  await useMessages.getState().append({ ...message, direction: "in", reactions: { "👍": ["a"] } });
  await useGroups.getState().createGroup("Hikers", [ben.orvelId], "#3b82f6");
  return ben.orvelId;
}

/**
 * Nothing is expected of the looks: a screen that throws while it is drawn fails the test. Groups,
 * contacts and messages come from the stores and the database, so the damaged ones that were let
 * in are drawn as well.
 */
async function drawAll(): Promise<void> {
  const draw = (screen: React.ReactElement) => render(screen, { wrapper: Phone }).unmount();
  draw(<HomeScreen showArchived={false} {...homeLeads} />);
  const channels = { onOpenChannel: nothing, onDiscover: nothing, onCreate: nothing };
  draw(
    <GroupsScreen
      onTab={nothing}
      onOpenGroupChat={nothing}
      onJoinByLink={nothing}
      onSegChange={nothing}
      channels={channels}
    />,
  );
  draw(<NotificationsScreen onBack={nothing} />);
  draw(<KeysScreen onBack={nothing} />);
  for (const group of useGroups.getState().groups) {
    draw(<GroupAdminScreen group={group} onBack={nothing} onOpenPosts={nothing} />);
  }
  for (const contact of useContacts.getState().contacts) {
    const { orvelId } = contact;
    draw(
      <ContactDetailScreen
        contact={contact}
        onBack={nothing}
        onRemoved={nothing}
        onChat={nothing}
        onCall={nothing}
        onVerify={nothing}
        onEphemeral={nothing}
      />,
    );
    for (const m of await loadMessagesByChat(orvelId)) {
      const bubble = { t: VAULT_LIGHT, ground: VAULT_LIGHT, online: false, mayFetch: true, m };
      draw(
        <Bubble {...bubble} onQuotePress={nothing} onLongPress={nothing} onImagePress={nothing} />,
      );
    }
  }
}

// The numbers of 2 ** 60 lie beyond the integers that JavaScript counts exactly. 1e300 is used for
// "without end" because Infinity wouldn't survive: JSON writes it as null.
test.each([
  ["a huge number", 2 ** 60],
  ["one without end", 1e300],
  ["a negative one", -(2 ** 60)],
  ["a long text", "x".repeat(50_000)],
  ["nothing", null],
  ["a list", [null, 7]],
  ["a record", { people: 7, a: null }],
])(
  "a file with %s in any of its fields is restored or refused, and the app opens",
  async (_, value) => {
    let ben = "";
    const { identity, unmount } = await renderScreen(async () => {
      ben = await preparePhone();
      return <KeysScreen onBack={nothing} />;
    });
    // Taken before any damage is done. All later files are variations of this one.
    const { payload } = await buildPayload();
    const [contact, group, message] = [payload.contacts[0], payload.groups[0], payload.messages[0]];
    if (!contact || !group || !message) throw new Error("the backup lacks something");
    unmount();

    // v and contacts are put back whole in each file of the first loop, so the damage hits one of
    // the other parts at a time, the identity among them.
    const { v, contacts, ...lists } = payload;
    const refused: unknown[] = [];
    for (const part of damagedIn(() => lists, value)) {
      // Being refused is allowed here, so the error is collected and the loop goes on.
      await restore({ ...part, v, contacts }).catch((error) => refused.push(error));
    }
    // The first loop replaced the identity as a whole; this one keeps it a record and damages its
    // fields one by one.
    for (const keys of damagedIn(() => payload.identity, value)) {
      await restore({ ...payload, identity: keys }).catch((error) => refused.push(error));
    }
    // A refusal has to be a proper Error. If no file was refused, the list is empty and this holds
    // as well.
    expect(refused.every((error) => error instanceof Error)).toBe(true);

    // Shared by groups and messages to give each record an id of its own. damagedIn calls its
    // maker once more to read the field names: for a group of three fields that call uses up 1,
    // and the records get 2, 3 and 4, except where the id is the damaged field.
    let count = 0;
    // A fresh identity for each contact, since with one id for all they would be the same person
    // and not separate records.
    const another = () => {
      const { orvelId, publicKeyB64 } = createIdentity("self");
      return { ...contact, orvelId, publicKeyB64, name: "another" };
    };
    // No catch here: this file has to be restored. A sound contact and a sound message come last
    // in their lists, after the damaged ones, to show that those don't stop the rest.
    await restore({
      ...payload,
      profile: damagedAll(payload.profile, value),
      preferences: damagedAll(payload.preferences, value),
      contacts: [...damagedIn(another, value), another()],
      groups: damagedIn(() => ({ ...group, id: `group_${++count}` }), value),
      messages: [
        ...damagedIn(() => ({ ...message, id: `damaged-${++count}` }), value),
        { ...message, id: "the last", body: "still here" },
      ],
    });
    // From here on it goes as when the app is opened: the stores are filled again from the
    // database, identity and preferences before contacts and groups.
    restartDb();
    await Promise.all([useIdentity.getState().hydrate(), usePreferences.getState().hydrate()]);
    // No damaged file may have replaced the user's own identity.
    expect(useIdentity.getState().identity?.orvelId).toBe(identity.orvelId);
    await Promise.all([useContacts.getState().hydrate(), useGroups.getState().hydrate()]);
    await useMessages.getState().loadChatList();
    expect((await loadMessagesByChat(ben)).map(({ body }) => body)).toContain("still here");
    // Ben and the one sound contact alone would make two, so more than ten means that damaged
    // contacts were kept and are drawn below.
    expect(useContacts.getState().contacts.length).toBeGreaterThan(10);
    await drawAll();
  },
);
