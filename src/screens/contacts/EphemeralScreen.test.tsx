/*
 * Checks the choice of a timer against the message store and the local database: a stored choice
 * is confirmed and kept, and a rejected one gives way to the timer stored before.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { getAllChatEphemeralTimers } from "@/db/local";
import { useMessages } from "@/store/messages";
import { renderScreen } from "../../../test/renderScreen";
import { EphemeralScreen } from "./EphemeralScreen";

const choose = (name: RegExp) => fireEvent.click(screen.getByRole("radio", { name }));
const chosen = () => screen.getByRole("radio", { checked: true }).textContent;

test("a timer counts as set once it is stored, and the old one returns where that fails", async () => {
  await renderScreen(<EphemeralScreen chatId="chat" onBack={() => {}} />);
  expect(chosen()).toMatch(/^Off/);
  choose(/^24 hours/);
  await screen.findByText(/will delete after 24 hours/);
  // 24 hours are 24 × 3600 = 86,400 seconds.
  expect(await getAllChatEphemeralTimers()).toEqual({ chat: 86_400 });
  fireEvent.click(screen.getByRole("button", { name: "OK" }));

  // Kept aside to be put back, since the replaced action would otherwise stay in the shared store.
  const { setChatEphemeralTimer } = useMessages.getState();
  useMessages.setState({ setChatEphemeralTimer: () => Promise.reject(new Error("disk full")) });
  choose(/^30 seconds/);
  await screen.findByText("Something went wrong. Please try again.");
  useMessages.setState({ setChatEphemeralTimer });
  // This has to wait, as the screen shows the alert before it drops the failed choice.
  await waitFor(() => expect(chosen()).toMatch(/^24 hours/));
});
