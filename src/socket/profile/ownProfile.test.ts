/*
 * Lets a profile update and a chat message wait in the outbox while our name, status and photo
 * setting change, then flushes them and checks what the peer ends up storing. The old look has to
 * be in place before the sends and the new one before the flush, or nothing stale could show up.
 */
import { beforeAll, expect, test } from "vitest";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { fromB64 } from "@/utils/encoding";
import {
  introduce,
  newPerson,
  type Person,
  receive,
  startFakeRelay,
  use,
} from "../../../test/people";
import { cancelOutboxScheduler, flushOutbox } from "../outbox";
import { setLoggedIn } from "../relaySocket";
import { sendMessage } from "../send";
import { sendProfileTo } from "./broadcast";

let me: Person;
let ana: Person;

beforeAll(async () => {
  startFakeRelay();
  me = await newPerson();
  ana = await newPerson();
  await introduce(me, ana);
  await introduce(ana, me);
});

test("what has waited tells who we are now, and shows the photo to nobody it isn't meant for", async () => {
  await use(me);
  await useContacts.getState().hydrate();
  const look = { displayName: "Old name", avatarImage: "fox", profileStatus: "old" };
  useIdentity.setState({ identity: me.identity, status: "ready", ...look });
  const contact = useContacts.getState().get(ana.identity.orvelId) ?? expect.fail();
  // Logged out, so both sends below stay in the outbox with the old look around them.
  setLoggedIn(false);
  await sendProfileTo(contact, me.identity);
  await sendMessage({
    identity: me.identity,
    recipientOrvelId: contact.orvelId,
    recipientPublicKey: fromB64(contact.publicKeyB64),
    plaintext: "hello",
  });
  // Leaves the flush to the explicit call further down, after the changes.
  cancelOutboxScheduler();
  useIdentity.setState({ displayName: "New name", profileStatus: "new" });
  usePreferences.setState({ photoVis: "none" });
  setLoggedIn(true);
  await flushOutbox(me.identity);

  for (const envelope of ana.waiting.splice(0)) {
    // One envelope at a time: in a batch, a second one with the new name would hide a stale first
    // one.
    await receive(ana, [envelope]);
    await useContacts.getState().hydrate();
    expect(useContacts.getState().get(me.identity.orvelId)).toMatchObject({
      profileName: "New name",
      status: "new",
      avatarImage: null,
    });
  }
});
