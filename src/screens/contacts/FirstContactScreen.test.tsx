/*
 * Checks the page for a newly added contact against the real stores. The first test follows a
 * contact from unverified to verified, the second the notice that the other one has to write
 * first, both on the page and in a message bubble. In each, the store is changed after rendering,
 * and the page has to follow by itself.
 */
import { fireEvent, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { resetHomeRelay, setHomeRelay } from "@/net/homeRelay";
import { setContactMailboxRoot } from "@/net/mailboxId";
import { Bubble } from "@/screens/chats/bubble/Bubble";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { VAULT_LIGHT } from "@/theme";
import type { Message } from "@/types/message";
import { toB64 } from "@/utils/encoding";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { FirstContactScreen } from "./FirstContactScreen";

// The home relay set by the second test would otherwise outlast it.
afterEach(resetHomeRelay);

test("only a verified contact is called so, from the moment that it is", async () => {
  const onVerify = vi.fn();
  const nothing = () => {};
  const { markVerified } = useContacts.getState();
  // Filled inside the callback of renderScreen and read once that has rendered.
  let key = "";
  let orvelId = "";
  await renderScreen(async () => {
    const ben = await addPerson("Ben");
    ({ orvelId, publicKeyB64: key } = ben);
    // The store is set to unverified as well as the prop, because the page prefers the store's
    // entry and the prop alone would change nothing.
    await markVerified(orvelId, false);
    return (
      <FirstContactScreen
        contact={{ ...ben, verified: false }}
        onOpenChat={nothing}
        onAddAnother={nothing}
        onVerify={onVerify}
      />
    );
  });
  expect(screen.getByText("NOT VERIFIED")).toBeTruthy();
  fireEvent.click(screen.getByRole("button", { name: "Verify identity" }));
  expect(onVerify).toHaveBeenCalledOnce();

  // Only the store changes here. The prop still says verified: false, so the new badge shows that
  // the page follows the store.
  await markVerified(orvelId, true);
  // The badge has the key's first eight characters in two groups: ABCDEFGH reads ABCD-EFGH.
  await screen.findByText(`◆ KEY ${key.slice(0, 4)}-${key.slice(4, 8)} · VERIFIED`);
  expect(screen.queryByRole("button", { name: "Verify identity" })).toBeNull();
});

test("from an own relay, it says that the other one has to write first, until they have", async () => {
  const nothing = () => {};
  let orvelId = "";
  await renderScreen(async () => {
    const relay = { onion: `${"a".repeat(56)}.onion` };
    await setHomeRelay({ relay, since: 1, previous: null });
    const contact = await addPerson("Ben");
    orvelId = contact.orvelId;
    const text = { id: "text", chatId: orvelId, direction: "out", body: "hello" } as const;
    // Outgoing and still pending, so the bubble has a wait to explain: at first that the contact
    // must write, and SENDING… afterwards.
    const m: Message = { ...text, createdAt: 1, deliveryStatus: "pending" };
    const leads = { onOpenChat: nothing, onAddAnother: nothing, onVerify: nothing };
    const taps = { onQuotePress: nothing, onLongPress: nothing, onImagePress: nothing };
    return (
      <>
        <FirstContactScreen contact={contact} {...leads} />
        <Bubble t={VAULT_LIGHT} ground={VAULT_LIGHT} m={m} online mayFetch {...taps} />
      </>
    );
  });
  await screen.findByText("Ben has to write first");
  await screen.findByText("Ben has to write first, with your link or QR code");
  // A mailbox root and an incoming message are both in place before the notice is expected to go.
  await setContactMailboxRoot(orvelId, toB64(new Uint8Array(32)));
  const answer = { id: "answer", chatId: orvelId, direction: "in", body: "hi", createdAt: 2 };
  // The direction is repeated as a literal because answer was declared without as const, which
  // widened it to string.
  await useMessages.getState().append({ ...answer, direction: "in" });
  await screen.findByText("SENDING…");
  expect(screen.queryByText(/has to write first/)).toBeNull();
});
