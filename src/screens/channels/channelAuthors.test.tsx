/*
 * Checks how the feed treats the authors of posts: whom it offers to add, how it tells contacts of
 * one name apart, and when it stays silent about somebody. These tests put posts on a fake relay,
 * or saved progress into the local database, and hydrate the store before the screen is drawn. The
 * last test is about the join dialog and an invitation pasted with its words.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { saveBannedMembers } from "@/crypto/publicChannelStore";
import { NO_PROGRESS, saveChannelFeed, saveContact } from "@/db/local";
import { introduceTo } from "@/socket/profile/broadcast";
import { useChannels } from "@/store/channels";
import { useContacts } from "@/store/contacts";
import { followChannel, makeUser, serveChannels } from "../../../test/fakeChannel";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { ChannelFeedScreen } from "./ChannelFeedScreen";
import { JoinDialog } from "./panel/JoinDialog";

// `spy: true` keeps the real functions and records their calls, so `introduceTo` can be asserted
// on while it still runs.
vi.mock("@/socket/profile/broadcast", { spy: true });

const onBack = vi.fn();

test("whoever is added beside their hidden posts hears of it, as by a contact card", async () => {
  const { addByOrvelId } = useContacts.getState();
  await renderScreen(async () => {
    const olga = await makeUser();
    const { orvelId, publicKeyB64 } = olga;
    const contact = { orvelId, publicKeyB64, name: "Olga", verified: false, addedAt: 1 };
    // Stands in for the lookup, so the test doesn't depend on anybody answering it. The contact
    // carries the ID and key of the post's author, and the real function is put back at the end
    // because the store outlives the test.
    useContacts.setState({ addByOrvelId: async () => contact });
    const { channelId, rows, post } = await followChannel("News");
    // The author isn't a contact, which is why the post is hidden and the screen offers to add
    // them.
    post(olga, "Hidden");
    serveChannels({ [channelId]: rows });
    await useChannels.getState().hydrateSubscribed();
    return <ChannelFeedScreen channelId={channelId} onBack={onBack} />;
  });
  fireEvent.click(await screen.findByRole("button", { name: /^Add contact/ }));
  await waitFor(() =>
    expect(introduceTo).toHaveBeenCalledWith(expect.objectContaining({ name: "Olga" })),
  );
  useContacts.setState({ addByOrvelId });
});

test("contacts of one name stand with their Orvel IDs", async () => {
  const ids: string[] = [];
  await renderScreen(async () => {
    const { channelId, rows, post } = await followChannel("News");
    // The first two differ by a leading space, by case and by an accent, and must still count as
    // one name. The third is unlike them.
    for (const name of ["Nora", " NÓRA", "Ben"]) {
      const person = await makeUser();
      const { orvelId, publicKeyB64, signingPublicKeyB64 } = person;
      ids.push(orvelId);
      const keys = { publicKeyB64, signingPublicKeyB64 };
      await saveContact({ orvelId, ...keys, name, verified: true, addedAt: 0 });
      post(person, `by ${name}`);
    }
    serveChannels({ [channelId]: rows });
    await useChannels.getState().hydrateSubscribed();
    return <ChannelFeedScreen channelId={channelId} onBack={onBack} />;
  });
  await screen.findByText("by Ben");
  // Leaves the IDs that are on the screen, in the order of `ids`: the two that share a name, and
  // not the third.
  const shown = ids.filter((orvelId) => screen.queryByText(orvelId));
  expect(shown).toEqual(ids.slice(0, 2));
});

test("of many unknown authors the first and the newest can be added", async () => {
  // From AAA-AAAA-1000 to AAA-AAAA-1098.
  const ids = Array.from({ length: 99 }, (_, i) => `AAA-AAAA-${1_000 + i}`);
  await renderScreen(async () => {
    const { channelId } = await followChannel("News");
    // No post is saved, so the authors are known only from the progress.
    await saveChannelFeed(channelId, [], { ...NO_PROGRESS, strangers: ids });
    serveChannels({});
    await useChannels.getState().hydrateSubscribed();
    return <ChannelFeedScreen channelId={channelId} onBack={onBack} />;
  });
  fireEvent.click(await screen.findByRole("button", { name: /47/ }));
  const offered = screen.getAllByText(/^AAA-AAAA-/).map(({ textContent }) => textContent);
  // 25 from each end: those ending in 1000 to 1024 and in 1074 to 1098. The 49 between them aren't
  // offered.
  expect(offered).toEqual([...ids.slice(0, 25), ...ids.slice(-25)]);
  // With hidden authors to tell of, the feed mustn't claim to be empty.
  expect(screen.queryByText(/^No posts/)).toBeNull();
});

test("authors who are blocked or banned aren't missed", async () => {
  await renderScreen(async () => {
    const { channelId } = await followChannel("News");
    const { orvelId } = await addPerson("Ben");
    await useContacts.getState().setBlocked(orvelId, true);
    const banned = "AAA-AAAA-1000";
    await saveBannedMembers(channelId, [banned]);
    // Both are saved as strangers, just as in the test above, but one is blocked and the other
    // banned. So the feed does say that there are no posts.
    await saveChannelFeed(channelId, [], { ...NO_PROGRESS, strangers: [orvelId, banned] });
    serveChannels({});
    await useChannels.getState().hydrateSubscribed();
    return <ChannelFeedScreen channelId={channelId} onBack={onBack} />;
  });
  await screen.findByText(/^No posts/);
});

test("the whole invitation can be pasted", async () => {
  const { joinViaInvite } = useChannels.getState();
  // `as const` keeps `ok` as the literal true, by which the result is told from a failure.
  const join = vi.fn(async () => ({ ok: true, channelId: "c" }) as const);
  useChannels.setState({ joinViaInvite: join });
  await renderScreen(<JoinDialog onClose={vi.fn()} onJoined={vi.fn()} />);
  const link = `corvane://channel/${"0".repeat(26)}/${"0".repeat(52)}?k=${"0".repeat(52)}`;
  // Words and a line break come before the link, and `joinViaInvite` must still get the bare link.
  const value = `Join my channel "Valley news" on Corvane\n${link}`;
  fireEvent.change(await screen.findByPlaceholderText(/^corvane:/), { target: { value } });
  fireEvent.click(screen.getByRole("button", { name: "Join" }));
  await waitFor(() => expect(join).toHaveBeenCalledWith(link, expect.anything()));
  useChannels.setState({ joinViaInvite });
});
