import { act, fireEvent, screen, waitForElementToBeRemoved } from "@testing-library/react";
import { expect, test } from "vitest";
import { buildInviteLink } from "@/utils/channelInvite";
import { renderScreen } from "../../test/renderScreen";
import { openLink } from "./links";

test("a channel's link joins only when the user says so, and tells why it can't", async () => {
  await renderScreen(<div />);
  const link = buildInviteLink({
    channelId: "AAAAAAAAAAAAAAAAAAAAAA==",
    channelEd25519Pub: new Uint8Array(32),
    capability: new Uint8Array(32),
    approvalGated: false,
  });
  await act(() => openLink(`${link}0`));
  expect(screen.queryByText("Join channel")).toBeNull();
  await act(() => openLink(link));
  await act(() => openLink(link)); // tapped twice
  screen.getByText("Join channel");
  fireEvent.click(screen.getByRole("button", { name: "Join" }));
  await screen.findByText("Couldn't join");
  screen.getByText("No connection. Please try again later.");
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
  await waitForElementToBeRemoved(() => screen.queryByRole("alert"));
  await act(() => openLink(link));
  screen.getByText("Join channel");
});
