import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { decryptBody } from "@/db/local";
import { files } from "@/platform/files";
import { useGroups } from "@/store/groups";
import { useScheduledMessages } from "@/store/scheduledMessages";
import type { Group } from "@/types/group";
import { Phone, renderScreen } from "../../../test/renderScreen";
import { GroupPostsScreen } from "./GroupPostsScreen";

const PHOTO = `${files.documentDirectory}scheduledposts/a.jpg`;

vi.mock("@/screens/media/stagePicture", async (original) => ({
  ...(await original<typeof import("@/screens/media/stagePicture")>()),
  stagePicture: async () => ({ path: PHOTO, w: 1, h: 1, name: "a.jpg" }),
}));

test("who leaves with a new post begun finds it among the drafts, and can go on with it", async () => {
  let opened: Group | undefined;
  const posts = (group: Group) => <GroupPostsScreen group={group} onBack={vi.fn()} />;
  const { unmount } = await renderScreen(async () => {
    opened = await useGroups.getState().createGroup("Friends", [], "#05b875");
    return <GroupPostsScreen group={opened} onBack={vi.fn()} initialText="From the chat" />;
  });
  if (!opened) throw new Error();
  const rows = () => useScheduledMessages.getState().scheduled;
  const field = await screen.findByDisplayValue("From the chat");
  fireEvent.change(field, { target: { value: "Meeting at six" } });
  unmount();
  await waitFor(() => expect(rows()).toMatchObject([{ status: "draft" }]));

  const { unmount: leave } = render(posts(opened), { wrapper: Phone });
  await screen.findByText("Meeting at six");
  fireEvent.click(screen.getByRole("button", { name: "Edit post", hidden: true }));
  const begun = await screen.findByDisplayValue("Meeting at six");
  fireEvent.change(begun, { target: { value: "Meeting at seven" } });
  leave();
  await waitFor(async () => {
    const texts = await Promise.all(rows().map((row) => decryptBody(row.encryptedPayload)));
    expect(texts).toEqual(["Meeting at seven"]);
  });
  expect(rows()).toMatchObject([{ status: "draft" }]);
});

test("a post that was begun becomes a draft when another one is opened", async () => {
  const remove = vi.spyOn(files, "remove");
  const { unmount } = await renderScreen(async () => {
    const group = await useGroups.getState().createGroup("Friends", [], "#05b875");
    const planned = { groupId: group.id, plaintext: "Planned", sendAt: Date.now() + 60_000 };
    await useScheduledMessages.getState().scheduleGroupPost(planned);
    return <GroupPostsScreen group={group} onBack={vi.fn()} />;
  });
  const write = async (value: string) =>
    fireEvent.change(await screen.findByPlaceholderText(/^Write/), { target: { value } });
  /** By its place in the queue. A post that is still being read doesn't open. */
  const open = (place: number, shown: string) =>
    waitFor(() => {
      const buttons = screen.getAllByRole("button", { name: "Edit post", hidden: true });
      fireEvent.click(buttons[place] as HTMLElement);
      screen.getByDisplayValue(shown);
    });
  fireEvent.click(await screen.findByRole("button", { name: "IMAGE" }));
  await screen.findByText(/^EXIF STRIPPED/);
  await write("Begun");
  await open(0, "Planned");
  await write("Planned better");
  await open(0, "Planned better"); // the same one
  expect(screen.queryByText(/^EXIF STRIPPED/)).toBeNull();
  await open(1, "Begun");
  await screen.findByText(/^EXIF STRIPPED/);
  unmount();
  expect(remove).not.toHaveBeenCalledWith(PHOTO);
  const rows = useScheduledMessages.getState().scheduled;
  expect(rows.map(({ status }) => status)).toEqual(["pending", "draft"]);
});

test.each<[string, (group: Group) => Group[], string]>([
  ["is gone", () => [], "You are no longer a member of this group."],
  [
    "lets only others post",
    (group) => [{ ...group, adminId: "AAA-AAAA-AAAA" }],
    "Only admins can write in this group.",
  ],
])(
  "who writes a post for a group that %s by then is told, and keeps it",
  async (_, next, reason) => {
    await renderScreen(async () => {
      const group = await useGroups.getState().createGroup("Friends", [], "#05b875");
      return <GroupPostsScreen group={group} onBack={vi.fn()} initialText="Meeting at six" />;
    });
    const schedule = await screen.findByRole("button", { name: "Schedule post" });
    act(() => useGroups.setState(({ groups }) => ({ groups: groups.flatMap(next) })));
    fireEvent.click(schedule);
    await screen.findByText(reason);
    screen.getByDisplayValue("Meeting at six");
    expect(useScheduledMessages.getState().scheduled).toEqual([]);
    fireEvent.click(screen.getByRole("button", { name: "OK" }));
  },
);
