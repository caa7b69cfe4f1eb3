/*
 * Drives the search screen by typing, pressing and reading what it shows, on top of the real
 * stores and message storage. Each test starts with openSearch, which leaves one contact, one
 * message from him and one earlier search. From there the tests follow the pause before messages
 * are searched, deleted messages, overtaken searches and the recent ones.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { saveMessage } from "@/db/local";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { recentSearches } from "./recentSearches";
import { SearchScreen } from "./SearchScreen";

const leads = {
  onBack: vi.fn(),
  onOpenChat: vi.fn(),
  onOpenContact: vi.fn(),
  onOpenGroupChat: vi.fn(),
};
const type = (value: string) =>
  fireEvent.change(screen.getByRole("textbox"), { target: { value } });

/** Ben, who has written about a boat. */
async function openSearch(): Promise<Contact> {
  let ben: Contact | undefined;
  // Everything is stored before the callback returns the screen, so its first reading already
  // finds it.
  await renderScreen(async () => {
    ben = await addPerson("Ben");
    const message = {
      id: "m",
      chatId: ben.orvelId,
      direction: "in",
      senderId: ben.orvelId,
      createdAt: Date.now(),
    } as const;
    await saveMessage({ ...message, body: "Shall we rent the boat?" });
    await recentSearches.change(() => ["harbour"]);
    return <SearchScreen {...leads} />;
  });
  // The assignment happens in a callback that TypeScript's flow analysis doesn't follow, so the
  // return type needs this check.
  if (!ben) throw new Error("nobody");
  return ben;
}

test("names follow every key, messages the pause after them", async () => {
  const ben = await openSearch();
  type("b");
  fireEvent.click(screen.getByRole("button", { name: /^Ben/ }));
  expect(leads.onOpenContact).toHaveBeenCalledWith(expect.objectContaining({ name: "Ben" }));
  type("boat");
  screen.getByText("0 RESULTS");
  expect(screen.queryByText("No results found")).toBeNull(); // nobody knows yet
  // The marked match is a text element of its own, so exactly "boat" finds it within the longer
  // message.
  fireEvent.click(await screen.findByText("boat"));
  expect(leads.onOpenChat.mock.lastCall?.[0].orvelId).toBe(ben.orvelId);
  fireEvent.click(screen.getByRole("radio", { name: "FILE" }));
  screen.getByText("No results found");
});

test("what its author deletes is let go of", async () => {
  const ben = await openSearch();
  type("boat");
  await screen.findByText("boat");
  // The old hit stays until the repeated search has answered, hence the waiting.
  await act(() => useMessages.getState().remoteDelete(ben.orvelId, "m", ben.orvelId));
  await screen.findByText("No results found");
});

test("a search that was overtaken ends, and its answer isn't shown", async () => {
  await openSearch();
  const { search } = useMessages.getState();
  const signals: (AbortSignal | undefined)[] = [];
  const late = vi.fn<typeof search>((query, signal) => {
    signals.push(signal);
    // Only "rent" is answered late, and with nothing; taking that answer would wipe out the newer
    // match.
    return query === "rent"
      ? new Promise((r) => setTimeout(() => r([]), 800))
      : search(query, signal);
  });
  useMessages.setState({ search: late });
  type("rent");
  await waitFor(() => expect(signals).toHaveLength(1));
  type("rent the");
  // The effect's cleanup aborts as soon as the query changes, before the next search begins.
  expect(signals[0]?.aborted).toBe(true);
  await screen.findByText("rent the");
  await new Promise((resolve) => setTimeout(resolve, 800));
  screen.getByText("rent the");
  // The store is shared by the tests, so the real search is put back.
  useMessages.setState({ search });
});

test("the search key keeps the query for the next time", async () => {
  await openSearch();
  fireEvent.click(await screen.findByRole("button", { name: "harbour" }));
  expect(screen.getByRole("textbox")).toHaveProperty("value", "harbour");
  type(" Boat ");
  fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter" });
  await waitFor(async () => expect(await recentSearches.read()).toEqual(["Boat", "harbour"]));
});
