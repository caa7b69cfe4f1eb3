/*
 * Draws the whole chat screen in a real browser, in the little room that large letters leave, and
 * checks that what matters stays readable and within reach. `openChat` fills the stores with one
 * contact and one message before the screen is drawn.
 */
import { fireEvent, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { takesTap } from "../../../test/takesTap";
import { ChatScreen } from "./ChatScreen";

// The screen takes its layout for large letters, while the small viewport takes away the room: 360
// / 1.5 = 240 and 640 / 1.5 ≈ 427.
vi.mock("@/components/useLargeText", () => ({ useLargeText: () => true }));

const nothing = () => {};
const leads = {
  onBack: nothing,
  onContactDetail: nothing,
  onViewOnce: nothing,
  onAttach: nothing,
  onEphemeral: nothing,
};

/** As if letters of a phone of 360 × 640 were half as large again. */
beforeEach(() => page.viewport(240, 427));

async function openChat(change: Partial<Contact>): Promise<void> {
  await renderScreen(async () => {
    const contact = { ...(await addPerson("Maria Bernasconi")), ...change };
    // The store gets the same changed contact as the screen, so the two can't disagree.
    useContacts.setState({ contacts: [contact] });
    const { orvelId: chatId } = contact;
    const message = { id: "1", chatId, senderId: chatId, direction: "in", createdAt: 1 } as const;
    await useMessages.getState().append({ ...message, body: "Hello, it's me" });
    return <ChatScreen contact={contact} {...leads} />;
  });
}

test("whoever decides about a stranger sees the name, what that person wrote, and every answer", async () => {
  await openChat({ pending: true, verified: false });
  const { scrollWidth, clientWidth } = screen.getByRole("heading", { name: "Maria Bernasconi" });
  // A name that is cut off would be wider than its box.
  expect(scrollWidth).toBe(clientWidth);
  const hello = await screen.findByText("Hello, it's me");
  const answers = ["Accept", "Block", "Delete"].map((name) => screen.getByRole("button", { name }));
  for (const one of [hello, ...answers]) await expect.poll(() => takesTap(one)).toBe(true);
});

test("the keyboard has the room of all that isn't needed while writing", async () => {
  await openChat({ verified: false });
  const field = await screen.findByLabelText("Message field");
  // `queryByText` gives null for a missing text, where `getByText` would throw.
  const isThere = () => screen.queryByText(/^END-TO-END ENCRYPTED/) !== null;
  expect(isThere()).toBe(true);
  // Focus stands in for the keyboard, which a browser test doesn't have.
  fireEvent.focus(field);
  expect(isThere()).toBe(false);
});
