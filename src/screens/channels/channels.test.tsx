/*
 * Drives the channel screens against a fake relay: the feed, the directory, the info page and the
 * panel with the list. The callback given to `renderScreen` prepares the relay, the store and the
 * local database and then gives the element to draw; after that the tests act through labels and
 * roles, as a user would. Failures and silence are made by replacing the relay's `acknowledge`.
 * `onBack` is one mock for all tests, so a test that expects no call has to clear it first.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { VAULT_PACK } from "@/components/stickers/vaultPack";
import { encodePostBody } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { encryptBody, saveChannelFeed, saveContact, saveScheduled } from "@/db/local";
import { clipboard } from "@/platform/clipboard";
import { useChannels } from "@/store/channels";
import type { PostRow } from "@/types/channel";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { followChannel, makeUser, serveChannels } from "../../../test/fakeChannel";
import type { FakeSocket } from "../../../test/fakeSocket";
import { Phone, renderScreen } from "../../../test/renderScreen";
import { ChannelDiscoverScreen } from "./ChannelDiscoverScreen";
import { ChannelFeedScreen } from "./ChannelFeedScreen";
import { ChannelInfoScreen } from "./ChannelInfoScreen";
import { ChannelsPanel } from "./ChannelsPanel";

const onBack = vi.fn();

/**
 * Follows a channel, as its owner or not, and hydrates the store with three posts in it by
 * `identity`: plain text, a lone sticker token, and a token with words after it. Gives the
 * channel's id for the screen to be drawn.
 */
async function openChannel(identity: Identity, owned: boolean) {
  const { channelId, rows, post } = await followChannel("News", owned);
  for (const text of ["Hello", "[sticker:vault_heart]", "[sticker:vault_heart] and more"]) {
    post(identity, text);
  }
  serveChannels({ [channelId]: rows });
  await useChannels.getState().hydrateSubscribed();
  return channelId;
}

test("a feed shows texts and stickers, and who may post there can", async () => {
  let channelId = "";
  await renderScreen(async (identity) => {
    channelId = await openChannel(identity, false);
    return <ChannelFeedScreen channelId={channelId} onBack={onBack} />;
  });
  await screen.findByText("Hello");
  screen.getByText("[sticker:vault_heart] and more");
  // A lone token is drawn as a sticker, so its raw text mustn't show, whereas the token with words
  // after it stays as written.
  expect(screen.queryByText("[sticker:vault_heart]")).toBeNull();
  screen.getByLabelText("Post to the channel…");
  // Changes the type in the store while the screen is open: for somebody who doesn't own the
  // channel the field has to go without a reopening.
  useChannels.setState(({ subscribed }) => ({
    subscribed: subscribed.map((one) => ({ ...one, channelType: "readonly" as const })),
  }));
  await waitFor(() => expect(screen.queryByLabelText("Post to the channel…")).toBeNull());
});

test("a contact speaks under the reader's name for them, and a voice note can't be endless", async () => {
  await renderScreen(async () => {
    const peer = await makeUser();
    const { orvelId, publicKeyB64, signingPublicKeyB64 } = peer;
    // The contact is saved under one name and the post brings another. The saved one has to win,
    // or authors could pass themselves off as somebody else.
    const known = { name: "Ben", verified: true, addedAt: 0 };
    await saveContact({ orvelId, publicKeyB64, signingPublicKeyB64, ...known });
    const { channelId, rows, post } = await followChannel("News");
    const uri = `blob:${"0".repeat(32)}:AAAA:AAAA`;
    // 1e300 is a finite number, so a check for finiteness alone would let it through; the length
    // shown has to stop at 99:59.
    post(peer, encodePostBody("Trust me", "Olga", { kind: "audio", uri, durationMs: 1e300 }));
    serveChannels({ [channelId]: rows });
    await useChannels.getState().hydrateSubscribed();
    return <ChannelFeedScreen channelId={channelId} onBack={onBack} />;
  });
  await screen.findByText("Trust me");
  screen.getByText("Ben");
  expect(screen.queryByText("Olga")).toBeNull();
  screen.getByText("99:59");
});

test("a directory that couldn't be loaded says so, and can be tried again", async () => {
  const { loadDirectory } = useChannels.getState();
  // The list is empty here because loading failed, which mustn't be told as there being no
  // channels.
  useChannels.setState({ loadDirectory: () => Promise.reject(new Error("offline")) });
  await renderScreen(<ChannelDiscoverScreen onBack={onBack} onOpenChannel={onBack} />);
  await screen.findByText(/^Not everything could be loaded/);
  expect(screen.queryByText("No public channels yet.")).toBeNull();
  // Succeeds without adding a channel, so after the retry the text for an empty directory is
  // right.
  useChannels.setState({ loadDirectory: () => Promise.resolve() });
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText("No public channels yet.");
  useChannels.setState({ loadDirectory });
});

test("a sticker that seemed to fail stands there once after another tap, also by whoever comes back", async () => {
  let channelId = "";
  const { unmount } = await renderScreen(async () => {
    const channel = await followChannel("News");
    const { rows } = channel;
    channelId = channel.channelId;
    const relay = serveChannels({ [channelId]: rows });
    // Kept for the events that aren't posts, which still get the usual answer.
    const pull = relay.acknowledge;
    // Treats a payload with both `ciphertext` and `nonce` as a post and stores it before
    // answering. The first one in an empty channel makes the length 1 and is refused although it
    // was stored; from the second on the answer is ok.
    relay.acknowledge = (event, payload) => {
      const { ciphertext, nonce } = payload as Partial<PostRow>;
      if (!ciphertext || !nonce) return pull(event, payload);
      // The length is read before the push, so the numbers run 0, 1, 2 like the indexes.
      rows.push({ seqNum: rows.length, ciphertext, nonce });
      return { ok: rows.length > 1 };
    };
    await useChannels.getState().hydrateSubscribed();
    return <ChannelFeedScreen channelId={channelId} onBack={onBack} />;
  });
  const [first, second] = VAULT_PACK;
  const tap = async (label = "") => {
    fireEvent.click(await screen.findByRole("button", { name: "GIF / sticker" }));
    fireEvent.click(screen.getByRole("tab", { name: "Stickers tab" }));
    fireEvent.click(screen.getByRole("button", { name: `Sticker: ${label}` }));
  };
  await tap(first?.label);
  await screen.findByText("Sending…");
  fireEvent.click(await screen.findByRole("button", { name: "OK" }));
  // Drawing the screen anew means that the second tap can't lean on anything the first screen kept
  // in its own state.
  unmount();
  render(<ChannelFeedScreen channelId={channelId} onBack={onBack} />, { wrapper: Phone });
  await tap(first?.label);
  await tap(second?.label);
  const bodies = () => useChannels.getState().feeds[channelId]?.map(({ body }) => body);
  const tokens = [first, second].map((sticker) => `[sticker:${sticker?.key}]`);
  // Three taps, two of them on the first sticker, must leave just two posts, in the order of the
  // taps.
  await waitFor(() => expect(bodies()).toEqual(tokens));
  await inTurn(locks.postsTo(channelId), async () => {}); // the last one has been sent to its end
});

test("owner and applicant see the same characters for a request", async () => {
  // The code is the first 16 characters in groups of four. The slash and the plus are among them,
  // so both screens must leave them as they are.
  const epkB64 = "abCd/fgh+jklmnopqrstuvwxyz0123456789ABCDEFG=";
  const code = "abCd /fgh +jkl mnop";
  const { unmount } = await renderScreen(async () => {
    serveChannels({});
    await useChannels.getState().hydrateSubscribed();
    // The applicant's side: the request is read from the store.
    useChannels.setState({ pendingApplications: [{ channelId: "c", name: "News", epkB64 }] });
    return <ChannelsPanel onOpenChannel={onBack} onDiscover={onBack} onCreate={onBack} />;
  });
  await screen.findByText(code);
  unmount();
  await renderScreen(async () => {
    const { channelId } = await followChannel("News", true);
    const pending = [{ joinEpk: epkB64, createdAt: 1 }];
    // The owner's side: the same key arrives from the relay as `joinEpk`, and has to give the same
    // code.
    serveChannels({}).acknowledge = () => ({ ok: true, pending });
    await useChannels.getState().hydrateSubscribed();
    return <ChannelInfoScreen channelId={channelId} onBack={onBack} />;
  });
  await screen.findByText(code);
});

test("a scheduled post that couldn't go out is there to be copied, and an error can be retried", async () => {
  await renderScreen(async () => {
    const { channelId } = await followChannel("News");
    const relay = serveChannels({});
    // Refuses every request, so the feed has an error to show while the scheduled post still comes
    // from the local database.
    relay.acknowledge = () => ({ ok: false, error: "not_found" });
    await useChannels.getState().hydrateSubscribed();
    // Saved as failed already, so the test needn't wait for any sending. The text is stored
    // encrypted and has to be readable on the screen.
    await saveScheduled({
      id: "late",
      recipientOrvelId: channelId,
      channelId,
      encryptedPayload: await encryptBody("At noon"),
      sendAt: 1,
      createdAt: 1,
      retryCount: 3,
      status: "failed",
    });
    return <ChannelFeedScreen channelId={channelId} onBack={onBack} />;
  });
  fireEvent.click(await screen.findByRole("button", { name: "Scheduled posts" }));
  await screen.findByText("At noon");
  screen.getByText(/NOT POSTED/);
  screen.getByRole("button", { name: "Copy" });
  await screen.findByText(/Your relay doesn't know this channel/);
  // Another relay without the refusal, so the retry ends in an empty channel instead of the error.
  serveChannels({});
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText("No posts in this channel yet.");
});

test("the list shows every last post at once, though the relay is silent", async () => {
  let relay: FakeSocket | undefined;
  await renderScreen(async ({ orvelId }) => {
    relay = serveChannels({});
    // Gives no answer, so the posts that appear can only be those saved below.
    relay.acknowledge = () => undefined;
    for (let i = 0; i < 6; i++) {
      const { channelId } = await followChannel(`Channel ${i}`);
      // `MAX_SAFE_INTEGER` is about 9.007e15, and a Date ends at 8.64e15 milliseconds. The first
      // channel therefore checks that an invalid date doesn't keep its line, or the others, from
      // being drawn.
      const ts = i === 0 ? Number.MAX_SAFE_INTEGER : i; // no date can be that late
      const texts = { body: `Post ${i}`, senderName: null, media: null };
      await saveChannelFeed(channelId, [{ id: `${i}`, from: orvelId, ...texts, ts, seqNum: 0 }]);
    }
    return <ChannelsPanel onOpenChannel={onBack} onDiscover={onBack} onCreate={onBack} />;
  });
  for (let i = 0; i < 6; i++) await screen.findByText(`Post ${i}`);
  // With fewer than six requests sent, the relay can't yet have been asked about each of the six
  // channels when the last post was there.
  expect(relay?.sent.length).toBeLessThan(6); // none was given up before
});

test("an owner manages the channel, a member can only leave it", async () => {
  // Both halves draw the same page and differ only in `owned`, so whatever differs on the screen
  // comes from that.
  const draw = async (identity: Identity, owned: boolean) => (
    <ChannelInfoScreen channelId={await openChannel(identity, owned)} onBack={onBack} />
  );
  const { unmount } = await renderScreen((identity) => draw(identity, true));
  await screen.findByText("Delete channel");
  screen.getByText("OWNER");
  fireEvent.click(screen.getByText("Edit name & description"));
  fireEvent.click(await screen.findByRole("radio", { name: /^Private/ }));
  fireEvent.click(screen.getByRole("button", { name: "Save" }));
  // Saving the change to a private channel first warns about the old links, and the test backs out
  // of it.
  await screen.findByText(/links that were given out before still let anybody in/);
  fireEvent.click(screen.getByText("Cancel"));
  unmount();

  await renderScreen((identity) => draw(identity, false));
  // Without a signing key the row offers leaving, and the dialog's button then runs
  // `leaveChannel`.
  fireEvent.click(await screen.findByText("Leave channel"));
  fireEvent.click(await screen.findByRole("button", { name: "Leave" }));
  await waitFor(() => expect(onBack).toHaveBeenCalled());
  // `onBack` is a mock and navigates nowhere, so the page is still drawn and shows that the store
  // no longer has the channel.
  screen.getByText(/^Channel not found/);
});

test("an invitation says where to paste it", async () => {
  // Replaces the real writing and records it, so the test can read what would have been copied.
  const write = vi.spyOn(clipboard, "write").mockResolvedValue();
  await renderScreen(async (identity) => (
    <ChannelInfoScreen channelId={await openChannel(identity, false)} onBack={onBack} />
  ));
  fireEvent.click(await screen.findByText("Share invite link"));
  fireEvent.click(await screen.findByRole("button", { name: "Share via app…" }));
  fireEvent.click(await screen.findByRole("button", { name: "OK" })); // it has been copied
  // Three lines: the message with the channel's name, the link, and the hint, whose way to the
  // dialog is made of two button labels with an arrow between them.
  expect(write.mock.lastCall?.[0]).toMatch(
    /^Join my channel "News".*\ncorvane:.*\n.*paste it there: Channels → Join with a link\.$/,
  );
});

test("an owner whose relay doesn't know the channel can leave it", async () => {
  // Earlier tests have called this mock, and the check below that it wasn't called would count
  // their calls.
  onBack.mockClear();
  await renderScreen(async (identity) => {
    const channelId = await openChannel(identity, true);
    // Comes after `openChannel`, so the channel is already hydrated and owned when the relay
    // begins to refuse.
    serveChannels({}).acknowledge = () => ({ ok: false, error: "not_found" });
    return <ChannelInfoScreen channelId={channelId} onBack={onBack} />;
  });
  fireEvent.click(await screen.findByText("Delete channel"));
  fireEvent.click(await screen.findByRole("button", { name: "Delete forever" }));
  // The `s` flag lets the dot match the blank line between the reason and the note about leaving.
  await screen.findByText(/live on another relay.*nobody can delete it any more/s);
  // The refused deletion gave false, so the screen stays until the user decides.
  expect(onBack).not.toHaveBeenCalled();
  // Leaving from this question runs `drop`, which gets through although the relay still refuses
  // everything.
  fireEvent.click(screen.getByRole("button", { name: "Leave" }));
  await waitFor(() => expect(onBack).toHaveBeenCalled());
  screen.getByText(/^Channel not found/);
});
