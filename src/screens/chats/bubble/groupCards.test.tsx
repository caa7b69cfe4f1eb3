/*
 * Renders an incoming invitation through `Bubble` and rests a finger on its Decline button. The
 * answer must not start, which shows in the button staying enabled.
 */
import { screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { useGroups } from "@/store/groups";
import { VAULT_DARK as t } from "@/theme";
import { hold } from "../../../../test/hold";
import { renderScreen } from "../../../../test/renderScreen";
import { Bubble } from "./Bubble";

const nothing = () => {};

test("a finger that rests on the answer to an invitation gives none", async () => {
  const id = "group_abcdefghi";
  const chatId = "ABC-DEFG-HJKM";
  const m = {
    id: "1",
    chatId,
    direction: "in",
    body: `[group_invite:${id}]`,
    createdAt: 1,
  } as const;
  await renderScreen(() => {
    // `pending` has to be true, or the card shows that the group was joined and has no buttons to
    // find.
    const group = { id, name: "Chess", members: [chatId], createdAt: 1, pending: true };
    useGroups.setState({ groups: [group] });
    const taps = { onQuotePress: nothing, onLongPress: nothing, onImagePress: nothing };
    return <Bubble t={t} ground={t} m={m} online mayFetch {...taps} />;
  });
  const decline = await screen.findByRole("button", { name: "Decline" });
  await hold(decline);
  // Declining would set the card's busy state, which disables both answers.
  expect(decline.ariaDisabled).not.toBe("true"); // as it is while an answer is given
});
