/*
 * Checks that a voice note whose posting fails stays in the list with its file, can be sent again,
 * and disappears with its file once it is posted, its profile is forgotten or its channel is
 * removed. Posting is mocked, while the file and the stores are the real modules. Both tests start
 * from the same helper, which leaves one failed note behind.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { setActiveDbSlot } from "@/db/local";
import { forgetProfile } from "@/db/perProfile";
import { files } from "@/platform/files";
import { useChannels } from "@/store/channels";
import { postVoice } from "./posting";
import { useVoiceNotes } from "./useVoiceNotes";

// Unless a test queues a result, the mock returns undefined, which the hook treats like a failed
// post.
vi.mock("./posting", () => ({ postVoice: vi.fn() }));

const FILE = `${files.cacheDirectory}note.m4a`;
const isThere = async () => (await files.info(FILE)).exists;

// The hook deletes the file along with the note, so it has to be written anew.
beforeEach(() => files.writeBytes(FILE, new Uint8Array(9)));

async function failOnce() {
  vi.mocked(postVoice).mockResolvedValueOnce(false);
  const hook = renderHook(() => useVoiceNotes("channel"));
  act(() => hook.result.current.sendNew(FILE, 1_000));
  expect(hook.result.current.notes).toMatchObject([{ isSending: true }]);
  await waitFor(() => expect(hook.result.current.notes).toMatchObject([{ isSending: false }]));
  expect(await isThere()).toBe(true);
  return hook;
}

test("a note that couldn't be sent is sent again as the same post", async () => {
  const { result } = await failOnce();
  const [note] = result.current.notes;
  vi.mocked(postVoice).mockResolvedValueOnce(true);
  if (note) act(() => result.current.sendAgain(note));
  await waitFor(() => expect(result.current.notes).toEqual([]));
  // The note is the second argument of each call, after the channel id.
  const [first, second] = vi.mocked(postVoice).mock.calls.map(([, { id }]) => id);
  expect(second).toBe(first);
  await waitFor(async () => expect(await isThere()).toBe(false));
});

test("it waits for whoever comes back, in its channel and profile alone, and its file goes with either", async () => {
  const notesIn = (channelId: string) =>
    renderHook(() => useVoiceNotes(channelId)).result.current.notes;
  for (const forget of [
    () => forgetProfile("self"),
    () => useChannels.getState().removeChannel("channel"),
  ]) {
    // The round before has deleted the file, and beforeEach ran only once for both rounds.
    await files.writeBytes(FILE, new Uint8Array(9));
    const { unmount } = await failOnce();
    // From here on only the store can hold the note, as the hook that made it is gone.
    unmount();
    expect(notesIn("channel")).toMatchObject([{ file: FILE, isSending: false }]);
    expect(notesIn("other")).toEqual([]);
    setActiveDbSlot("other");
    expect(notesIn("channel")).toEqual([]);
    setActiveDbSlot("self");
    expect(await isThere()).toBe(true);
    await forget();
    expect(notesIn("channel")).toEqual([]);
    await waitFor(async () => expect(await isThere()).toBe(false));
  }
});
