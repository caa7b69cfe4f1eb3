/*
 * Opens a group's admin page and takes the group away in two ways. The page has to close once in
 * both, but tells the reason only when the user didn't delete the group themselves.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useGroups } from "@/store/groups";
import { renderScreen } from "../../../test/renderScreen";
import { GroupAdminScreen } from "./GroupAdminScreen";

test.each(["left by the user", "closed by somebody else"])(
  "the page of a group closes when that is %s",
  async (how) => {
    const onBack = vi.fn();
    await renderScreen(async () => {
      const group = await useGroups.getState().createGroup("Friends", [], "#05b875");
      return <GroupAdminScreen group={group} onBack={onBack} onOpenPosts={() => {}} />;
    });
    const isOwn = how === "left by the user";
    if (isOwn) {
      fireEvent.click(screen.getByRole("button", { name: "Delete group" }));
      fireEvent.click(await screen.findByRole("button", { name: "Delete for everyone" }));
    } else {
      // Emptying the store has the same effect on the page as a group that ends elsewhere; `act`
      // lets React finish the update.
      act(() => useGroups.setState({ groups: [] }));
    }
    await waitFor(() => expect(onBack).toHaveBeenCalledOnce());
    const reason = () => screen.queryByText("You are no longer a member of this group.");
    // The text has to be missing after the user's own deletion and present otherwise.
    await waitFor(() => expect(reason() === null).toBe(isOwn));
  },
);
