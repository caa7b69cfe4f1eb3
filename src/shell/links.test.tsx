/*
 * Follows links from openLink through the question it asks to what the answer changes: the
 * contacts, the outbox and the stack of screens. The screen itself is an empty div, so whatever is
 * clicked here belongs to the questions. The database and the stores are read directly afterwards,
 * because a link's effect may not be seen on the screen at all.
 */
import { act, fireEvent, screen, waitFor, waitForElementToBeRemoved } from "@testing-library/react";
import { expect, test } from "vitest";
import { createIdentity, releaseIdentity } from "@/crypto/identity";
import { getContact, loadOutboxJobs } from "@/db/local";
import { encodeIdentityLink } from "@/net/inviteLinks";
import { useChannels } from "@/store/channels";
import { useContacts } from "@/store/contacts";
import { buildInviteLink } from "@/utils/channelInvite";
import { renderScreen } from "../../test/renderScreen";
import { openLink } from "./links";
import { useNavigation } from "./navigation";

test("a tapped link verifies nobody, and leaves who is verified as they are", async () => {
  await renderScreen(<div />);
  const ben = createIdentity("self");
  releaseIdentity(ben);
  const add = async () => {
    // Emptied with each round, so that a length of 1 proves that this round has opened the
    // contact.
    useNavigation.setState({ stack: [] });
    await act(() => openLink(encodeIdentityLink(ben)));
    fireEvent.click(await screen.findByRole("button", { name: "Add" }));
    await waitFor(() => expect(useNavigation.getState().stack).toHaveLength(1));
    // The old question must be gone, or the next round could find its button instead of the new
    // one.
    await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
    return (await getContact(ben.orvelId))?.verified;
  };
  expect(await add()).toBe(false);
  expect(await add()).toBe(false);
  await useContacts.getState().markVerified(ben.orvelId, true);
  // The three rounds are a new contact, one that is known, and one verified in between: the link
  // neither gives the mark nor takes it away.
  expect(await add()).toBe(true);
});

test.each([
  ["has asked to write", true],
  ["wasn't known before", false],
])("who %s, and is added by a tapped link, hears of it", async (_, hasAsked) => {
  await renderScreen(<div />);
  const ben = createIdentity("self");
  releaseIdentity(ben);
  const { orvelId, publicKeyB64 } = ben;
  const request = {
    orvelId,
    publicKeyB64,
    name: "Ben",
    verified: false,
    addedAt: 1,
    pending: true,
  };
  if (hasAsked) await useContacts.getState().addContact(request);
  await act(() => openLink(encodeIdentityLink(ben)));
  fireEvent.click(await screen.findByRole("button", { name: "Add" }));
  // toMatchObject also compares the length of an array, so exactly one message is waiting, and
  // it's for Ben. It comes from welcomeContact, which is called in both cases: a pending contact
  // wasn't accepted before, and an unknown one wasn't there.
  await waitFor(async () =>
    expect(await loadOutboxJobs()).toMatchObject([{ recipientOrvelId: orvelId }]),
  );
});

/**
 * Another byte makes another link to the same channel. That matters because askOnce asks again for
 * a different link while the first question still stands.
 */
const channelLink = (byte = 0): string =>
  buildInviteLink({
    channelId: "AAAAAAAAAAAAAAAAAAAAAA==",
    channelEd25519Pub: new Uint8Array(32),
    capability: new Uint8Array(32).fill(byte),
    approvalGated: false,
  });

test("a channel opens only while its own question stands", async () => {
  await renderScreen(<div />);
  useNavigation.setState({ stack: [] });
  const { joinViaInvite } = useChannels.getState();
  const ends: (() => void)[] = [];
  useChannels.setState({
    // A join stays open until the test calls its entry in ends. The number of joins so far is the
    // channel's ID: "0" for the first, "1" for the second.
    joinViaInvite: () =>
      new Promise((resolve) => {
        const channelId = `${ends.length}`;
        ends.push(() => resolve({ ok: true, channelId }));
      }),
  });
  for (const byte of [1, 2]) await act(() => openLink(channelLink(byte)));
  const join = (count: number) =>
    waitFor(() => {
      // Clicked anew with each try, until the press gets through and the join has begun.
      fireEvent.click(screen.getByRole("button", { name: "Join" }));
      expect(ends).toHaveLength(count);
    });
  await join(1);
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  // The first join succeeds only after its question was cancelled, so it must not push channel
  // "0". The empty stack is checked once the second join is running.
  ends[0]?.();
  await join(2);
  expect(useNavigation.getState().stack).toEqual([]);
  ends[1]?.();
  const opened = [{ name: "channelFeed", channelId: "1" }];
  await waitFor(() => expect(useNavigation.getState().stack).toEqual(opened));
  // The store is shared with the next test, which needs the real function.
  useChannels.setState({ joinViaInvite });
});

test("a channel's link joins only when the user says so, and tells why it can't", async () => {
  await renderScreen(<div />);
  const link = channelLink();
  // The extra character makes the link unreadable, so nothing is asked.
  await act(() => openLink(`${link}0`));
  expect(screen.queryByText("Join channel")).toBeNull();
  await act(() => openLink(link));
  await act(() => openLink(link)); // tapped twice
  // findByText fails if it finds two, so this also proves that the second tap added no question of
  // its own.
  await screen.findByText("Join channel");
  fireEvent.click(screen.getByRole("button", { name: "Join" }));
  await screen.findByText("Couldn't join");
  screen.getByText("No connection. Please try again later.");
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
  await waitForElementToBeRemoved(() => screen.queryByRole("alert"));
  // Once the question is answered, the same link may ask again.
  await act(() => openLink(link));
  await screen.findByText("Join channel");
});
