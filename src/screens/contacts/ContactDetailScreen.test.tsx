/*
 * Works the page of one contact through its buttons and alerts, and checks the outcome in the
 * database, the stores and the callbacks. Each test opens the page through one helper, which can
 * prepare the contact before the first render. Stored rows are read back after the alert has gone
 * or the page shows the new state, because the changes behind a button are asynchronous.
 */
import { fireEvent, screen, waitFor, within } from "@testing-library/react";
import { AccessibilityInfo, Linking } from "react-native";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getContact, saveMessage } from "@/db/local";
import { removeAllIdItems } from "@/platform/secureStore/idItems";
import { loadWallpaper } from "@/screens/chats/chat/Wallpaper";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import { HOUR_MS } from "@/utils/durations";
import { addPerson, otherKeyOf, renderScreen } from "../../../test/renderScreen";
import { ContactDetailScreen } from "./ContactDetailScreen";

const onRemoved = vi.fn();
const nothing = () => {};
/**
 * Only removal is followed by a check; the other ways off the page do nothing here.
 */
const leads = {
  onBack: nothing,
  onRemoved,
  onChat: nothing,
  onCall: nothing,
  onVerify: nothing,
  onEphemeral: nothing,
};

beforeEach(() => onRemoved.mockReset());
// Takes back the spies on Linking and AccessibilityInfo. What a test puts into a store with
// setState isn't covered by this.
afterEach(() => vi.restoreAllMocks());

/** The page of a contact whom the user calls "Big Ben". */
async function openPage(change?: (ben: Contact) => unknown): Promise<string> {
  // Filled in while the screen is rendered, and returned for looking up the row. The page gets the
  // contact as it was before the profile name and `change` were applied, so tests that expect
  // those on the page count on it following the store.
  let orvelId = "";
  await renderScreen(async () => {
    const ben = await addPerson("Big Ben");
    orvelId = ben.orvelId;
    await useContacts.getState().updateContactProfile(orvelId, "Ben");
    await change?.(ben);
    return <ContactDetailScreen contact={ben} {...leads} />;
  });
  return orvelId;
}

/**
 * Doesn't wait: the button must be there already, and exactly one may match, or this throws.
 */
const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));
const choose = (name: string | RegExp) => fireEvent.click(screen.getByRole("radio", { name }));

/** By the button of the alert with this text, which then goes away. */
async function answer(text: string, button: string): Promise<void> {
  // Waits for the text and not just for an alert, as the one before may still be showing.
  const alert = await waitFor(() => {
    const shown = screen.getByRole("alert");
    expect(shown.textContent).toContain(text);
    return shown;
  });
  // Searched inside the alert, because the page behind it can have a button with the same name,
  // such as "Block".
  fireEvent.click(within(alert).getByRole("button", { name: button }));
  // Checks that this text is gone, not that no alert is left: another may follow at once, as when
  // no mail app opens after a report.
  await waitFor(() => expect(screen.queryByRole("alert")?.textContent ?? "").not.toContain(text));
}

test("blocking asks first, and can be taken back", async () => {
  const orvelId = await openPage();
  press(/^Block/);
  await answer("Block", "Cancel");
  expect(await getContact(orvelId)).toMatchObject({ blocked: false });
  press(/^Block/);
  await answer("Block", "Block");
  // press throws until the button has changed its name, so waitFor repeats it and the click
  // happens once, after the block shows on the page.
  await waitFor(() => press(/^Unblock/));
  expect(await getContact(orvelId)).toMatchObject({ blocked: true });
  await answer("Unblock Big Ben?", "Unblock");
  await screen.findByRole("button", { name: /^Block/ });
  expect(await getContact(orvelId)).toMatchObject({ blocked: false });
});

// "Ben" is the name the contact chose and "Big Ben" the user's private nickname, so the mail may
// only hold the first.
test("a report blocks also without a mail app, and doesn't tell the nickname", async () => {
  const openURL = vi.spyOn(Linking, "openURL").mockRejectedValue(new Error("no app"));
  const orvelId = await openPage();
  press(/^Report/);
  await answer("Report and block", "Report");
  await answer("We couldn't open a mail app.", "OK");
  expect(await getContact(orvelId)).toMatchObject({ blocked: true });
  // The mail's text is percent-encoded in the address, so it is decoded before it is compared.
  const mail = decodeURIComponent(openURL.mock.lastCall?.[0] ?? "");
  expect(mail).toContain(`the contact Ben (${orvelId})`);
  expect(mail).not.toContain("Big");
});

// `left` is what remains of the row: null when it is deleted, or a hidden and blocked row, which
// keeps the block in force.
test.each([
  ["Delete", null],
  ["Delete and block", { blocked: true, hidden: true }],
])("%s: the chat is gone, and so is its page", async (button, left) => {
  // A message is stored first, so that the empty chat at the end proves something was deleted.
  const orvelId = await openPage((ben) =>
    saveMessage({ id: "m", chatId: ben.orvelId, direction: "in", body: "secret", createdAt: 1 }),
  );
  press("Remove contact");
  await answer("Delete contact", button);
  await waitFor(() => expect(onRemoved).toHaveBeenCalledOnce());
  const row = await getContact(orvelId);
  if (left) expect(row).toMatchObject(left);
  else expect(row).toBeNull();
  expect(await useMessages.getState().loadChat(orvelId)).toEqual([]);
});

test("a contact that can't be removed stays, with the reason", async () => {
  // Kept to be put back by hand below, since the store outlives this test.
  const { removeContact } = useContacts.getState();
  useContacts.setState({ removeContact: () => Promise.reject(new Error("disk full")) });
  await openPage();
  press("Remove contact");
  await answer("Delete contact", "Delete");
  await answer("Something went wrong. Please try again.", "OK");
  useContacts.setState({ removeContact });
  expect(onRemoved).not.toHaveBeenCalled();
  // getByRole throws when nothing matches, so this line is itself the check that the page still
  // shows the contact.
  screen.getByRole("heading", { name: "Big Ben" });
});

test("only a changed key that fits the Orvel ID can be trusted", async () => {
  let newKey = "";
  const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");
  const orvelId = await openPage((ben) => {
    newKey = otherKeyOf(ben);
    // A key of 32 equal bytes, which doesn't fit Ben's Orvel ID. The page has to report the
    // mismatch without offering to trust it.
    useContacts.getState().noteDirectoryKey(ben.orvelId, btoa("a".repeat(32)));
  });
  screen.getByText("CHANGED · KEY MISMATCH");
  expect(announce).toHaveBeenCalledWith(
    expect.stringMatching(/^This contact's key changed\. They/),
  );
  expect(screen.queryByRole("button", { name: "Trust anyway" })).toBeNull();

  // Now the directory names a key that does fit, and the open page must offer the button without
  // being opened again.
  useContacts.getState().noteDirectoryKey(orvelId, newKey);
  fireEvent.click(await screen.findByRole("button", { name: "Trust anyway" }));
  const trust = await screen.findByRole("button", { name: "Trust" });
  // The first button only asks; the stored key changes after the second.
  expect(await getContact(orvelId)).not.toMatchObject({ publicKeyB64: newKey });
  fireEvent.click(trust);
  await screen.findByText("VERIFIED");
  expect(await getContact(orvelId)).toMatchObject({ publicKeyB64: newKey, verified: true });
});

test("a nickname of blanks shows the chosen name again", async () => {
  const orvelId = await openPage();
  screen.getByText("~Ben");
  press(/^Nickname/);
  const save = screen.getByRole("button", { name: "Save" });
  const field = screen.getByRole("textbox");
  // Without the blanks around it this is the present nickname, so there is nothing to save.
  fireEvent.change(field, { target: { value: " Big Ben " } });
  expect(save).toHaveProperty("disabled", true);
  // Blanks alone do count as a change: they remove the nickname. "~Ben" then goes away, since the
  // name itself is "Ben" again.
  fireEvent.change(field, { target: { value: "   " } });
  fireEvent.click(save);
  await waitFor(() => expect(screen.queryByText("~Ben")).toBeNull());
  expect(await getContact(orvelId)).toMatchObject({ nickname: null, name: "Ben" });
});

test("the level of notifications is kept in the mute and in the list of quiet chats", async () => {
  // Starts out muted for an hour, so that the first choice has a mute to lift and the last has to
  // replace the time limit with 0.
  const orvelId = await openPage((ben) =>
    useContacts.getState().muteContact(ben.orvelId, true, Date.now() + HOUR_MS),
  );
  const pick = async (level: string, shown: RegExp) => {
    // The label of this button for muting tells when a choice has taken effect, so the stores are
    // read only after it shows.
    press(/^Notifications/);
    choose(new RegExp(`^${level}`));
    await screen.findByRole("button", { name: shown });
  };
  const quiet = () => usePreferences.getState().mentionsOnlyChats;
  // "Mentions only" lifts the mute and lists the chat; "Silenced" does the reverse. The two never
  // hold together here.
  await pick("Mentions only", /^Mute$/);
  expect(quiet()).toEqual([orvelId]);
  await pick("Silenced", /^Unmute$/);
  expect(quiet()).toEqual([]);
  expect(await getContact(orvelId)).toMatchObject({ muted: true, mutedUntil: 0 });
});

test("a wipe finds the wallpaper", async () => {
  const orvelId = await openPage();
  press(/^Chat wallpaper/);
  choose("Wallpaper Hex");
  await waitFor(async () => expect(await loadWallpaper(orvelId)).toBe(3));
  let found: readonly string[] = [];
  // The callback just records the names it is given. The wallpaper's must be among them, or a wipe
  // would leave it behind.
  await removeAllIdItems(async (names) => {
    found = names;
  });
  expect(found).toContain(`orvel.wallpaper.${orvelId}`);
});
