/*
 * Tests the list of scheduled messages and the sheet that picks a sending time, both rendered in
 * full. The first test fills the local database and the group store before the screen mounts, then
 * checks order, labels and cancelling. The second types dates and times into the sheet and checks
 * which are refused and what the callbacks receive.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { loadAllScheduled, saveGroup, saveScheduled } from "@/db/local";
import { useGroups } from "@/store/groups";
import type { ScheduledMessage } from "@/types/queue";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { ScheduledScreen } from "./ScheduledScreen";
import { SchedulePicker } from "./schedule/SchedulePicker";

/**
 * Month 11 is December. The time is local, so the expected labels hold in any time zone.
 */
const at = (hour: number) => new Date(2026, 11, 3, hour).getTime();

/**
 * Pending by default, and addressed to an id that belongs to no contact; `fields` comes last and
 * so overrides any of it.
 */
const schedule = (id: string, hour: number, fields: Partial<ScheduledMessage> = {}) =>
  saveScheduled({
    id,
    recipientOrvelId: "ABC-DEFG-HJKM",
    encryptedPayload: "",
    sendAt: at(hour),
    createdAt: 1,
    status: "pending",
    retryCount: 0,
    ...fields,
  });

test("what is still to go out comes first, and can be cancelled", async () => {
  await renderScreen(async () => {
    const ben = await addPerson("Ben");
    const group = { id: "group_abcdefghi", name: "Climbers" };
    await saveGroup({ ...group, members: [], createdAt: 1 });
    // The screen takes group names from the store, so the saved group has to be read into it
    // before rendering.
    await useGroups.getState().hydrate();
    await schedule("sent", 7, { status: "sent", recipientOrvelId: ben.orvelId });
    await schedule("ben's", 9, { retryCount: 2, recipientOrvelId: ben.orvelId });
    await schedule("group's", 8, { groupId: group.id, recipientOrvelId: group.id });
    await schedule("failed", 6, { status: "failed", retryCount: 3 });
    return <ScheduledScreen onBack={() => {}} />;
  });
  // Some platforms put a narrow no-break space before AM; each kind of white space becomes a plain
  // one, so that the labels compare equal.
  const rows = () =>
    screen
      .getAllByLabelText(/^Scheduled message to/)
      .map((row) => row.getAttribute("aria-label")?.replace(/\s/g, " "));
  // Pending rows lead, at 8 and 9, though the failed one at 6 and the sent one at 7 are earlier.
  // They were saved in another order.
  await waitFor(() =>
    expect(rows()).toEqual([
      "Scheduled message to Climbers on Dec 3, 2026, 8:00 AM, status: PENDING",
      "Scheduled message to Ben on Dec 3, 2026, 9:00 AM, status: PENDING",
      "Scheduled message to ABC-DEFG-HJK… on Dec 3, 2026, 6:00 AM, status: FAILED",
      "Scheduled message to Ben on Dec 3, 2026, 7:00 AM, status: SENT",
    ]),
  );
  expect(screen.getByText("Attempts: 2/3")).toBeTruthy();
  expect(screen.getAllByText("Cancel")).toHaveLength(2);

  fireEvent.click(screen.getByLabelText("Cancel scheduled message to Ben"));
  fireEvent.click(await screen.findByRole("button", { name: "Cancel message" }));
  await waitFor(() => expect(rows()).toHaveLength(3));
  // The row has to be gone from the database too, not just from the screen.
  expect((await loadAllScheduled()).map(({ id }) => id)).not.toContain("ben's");
});

test("a time is taken when it is valid and a minute away, and the sheet stays open until then", async () => {
  const onConfirm = vi.fn();
  const onClose = vi.fn();
  await renderScreen(<SchedulePicker visible onClose={onClose} onConfirm={onConfirm} />);
  const write = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } });
  const confirm = () => fireEvent.click(screen.getByLabelText("Confirm scheduling"));
  write("Send date", "20260101");
  // 24:60 is no time at all, while 00:00 is a real one that has already passed on that date.
  for (const [time, refusal] of [
    ["2460", "Invalid date"],
    ["0000", "Too soon"],
  ] as const) {
    write("Send time", time);
    confirm();
    await screen.findByText(refusal);
    fireEvent.click(screen.getByRole("button", { name: "OK" }));
    // The alert must be gone before the next round, or its button could be mistaken for that of
    // the next one.
    await waitFor(() => expect(screen.queryByText(refusal)).toBeNull());
  }
  expect(onClose).not.toHaveBeenCalled();

  write("Send date", "20990228");
  write("Send time", "0700");
  await screen.findByText("Sat 28 Feb at 07:00");
  confirm();
  // Month 1 is February, matching the digits 20990228 and 0700 typed above.
  expect(onConfirm).toHaveBeenCalledWith(new Date(2099, 1, 28, 7).getTime());
  expect(onClose).toHaveBeenCalled();
});
