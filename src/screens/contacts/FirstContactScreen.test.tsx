import { fireEvent, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useContacts } from "@/store/contacts";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { FirstContactScreen } from "./FirstContactScreen";

test("only a verified contact is called so, from the moment that it is", async () => {
  const onVerify = vi.fn();
  const nothing = () => {};
  const { markVerified } = useContacts.getState();
  let key = "";
  let orvelId = "";
  await renderScreen(async () => {
    const ben = await addPerson("Ben");
    ({ orvelId, publicKeyB64: key } = ben);
    await markVerified(orvelId, false);
    return (
      <FirstContactScreen
        contact={{ ...ben, verified: false }}
        onOpenChat={nothing}
        onAddAnother={nothing}
        onVerify={onVerify}
      />
    );
  });
  expect(screen.getByText("NOT VERIFIED")).toBeTruthy();
  fireEvent.click(screen.getByRole("button", { name: "Verify identity" }));
  expect(onVerify).toHaveBeenCalledOnce();

  await markVerified(orvelId, true);
  await screen.findByText(`◆ KEY ${key.slice(0, 4)}-${key.slice(4, 8)} · VERIFIED`);
  expect(screen.queryByRole("button", { name: "Verify identity" })).toBeNull();
});
