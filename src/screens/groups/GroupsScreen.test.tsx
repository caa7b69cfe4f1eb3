/*
 * Measures how many group rows are drawn when a message arrives, by counting calls of the function
 * that makes a row's preview line. The screen is rendered with eight groups and one contact, then
 * messages are appended to the store one at a time and the calls are counted after each step.
 */
import { act, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ShownContext } from "@/components/shown";
import { useGroups } from "@/store/groups";
import { useMessages } from "@/store/messages";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { GroupsScreen } from "./GroupsScreen";
import { groupPreviewLine } from "./list/groupPreviewLine";

// With spy the real function still runs, so the rows show true text while their calls are
// recorded.
vi.mock("./list/groupPreviewLine", { spy: true });

const leads = {
  onTab: vi.fn(),
  onOpenGroupChat: vi.fn(),
  onJoinByLink: vi.fn(),
  onSegChange: vi.fn(),
  channels: { onOpenChannel: vi.fn(), onDiscover: vi.fn(), onCreate: vi.fn() },
};

test("a message draws its own group anew, and none while the list is covered", async () => {
  const groups: string[] = [];
  let ben = "";
  const page = (isShown: boolean) => (
    <ShownContext value={isShown}>
      <GroupsScreen {...leads} />
    </ShownContext>
  );
  const { rerender } = await renderScreen(async () => {
    ben = (await addPerson("Ben")).orvelId;
    for (let i = 0; i < 8; i++) {
      const { id } = await useGroups.getState().createGroup(`Group ${i}`, [ben], "#05b875");
      groups.push(id);
    }
    return page(true);
  });
  await screen.findByText("Group 7");
  // Clearing after the first empty act leaves in the count just the draws that work itself causes.
  const rowsDrawnBy = async (work: () => Promise<unknown>): Promise<number> => {
    await act(async () => {}); // what the screen itself has begun
    vi.mocked(groupPreviewLine).mockClear();
    await act(work);
    return vi.mocked(groupPreviewLine).mock.calls.length;
  };
  let texts = 0;
  const receive = (chatId = "") => {
    const body = `Ben: text ${++texts}`;
    const message = { id: body, chatId, senderId: ben, body, createdAt: texts } as const;
    return useMessages.getState().append({ ...message, direction: "in" });
  };
  expect(await rowsDrawnBy(() => receive(ben))).toBe(0);
  expect(await rowsDrawnBy(() => receive(groups[0]))).toBe(1);
  // Loading the same groups again must leave the rows as they are.
  expect(await rowsDrawnBy(() => useGroups.getState().hydrate())).toBe(0);
  rerender(page(false));
  expect(await rowsDrawnBy(() => receive(groups[1]))).toBe(0);
  rerender(page(true));
  // By now texts is 3: the message that came while the list was covered must show once it is
  // uncovered.
  await screen.findByText(`Ben: text ${texts}`);
});
