import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { PrimaryButton } from "@/components/PrimaryButton";
import { judgeAskedPin } from "@/store/lock/askedPin";
import { usePreferences } from "@/store/preferences";
import { VAULT_DARK } from "@/theme/palettes";
import { renderScreen } from "../../../test/renderScreen";
import { useLockConfirm } from "./useLockConfirm";

vi.mock("@/platform/lateFields", () => ({ FIELDS_CHANGE_LATE: true }));
vi.mock("@/store/lock/askedPin", () => ({ judgeAskedPin: vi.fn(async () => "wrong") }));
vi.mock("@/store/lock/shownPin", async (original) => ({
  ...(await original<typeof import("@/store/lock/shownPin")>()),
  hasShownPin: async () => true,
}));
vi.mock("@/store/lock/pin", async (original) => ({
  ...(await original<typeof import("@/store/lock/pin")>()),
  getStoredPinLength: async () => 4,
}));

function Step() {
  const { confirm, element } = useLockConfirm();
  return (
    <>
      <PrimaryButton t={VAULT_DARK} label="Go on" onPress={() => void confirm()} />
      {element}
    </>
  );
}

test("a wrong PIN is judged once, and the next one keeps a digit that comes before the field is empty", async () => {
  await renderScreen(<Step />);
  await usePreferences.getState().set("appLockEnabled", true);
  fireEvent.click(screen.getByText("Go on"));
  const field = await screen.findByLabelText<HTMLInputElement>(/PIN/, { selector: "input" });
  fireEvent.change(field, { target: { value: "1111" } });
  field.setSelectionRange(4, 4);
  fireEvent.keyUp(field); // tells where the cursor is
  field.blur(); // a browser would tell at once that the field is empty, and a busy phone doesn't
  const confirm = screen.getByRole("button", { name: "Confirm" });
  act(() => {
    fireEvent.keyDown(field, { key: "Enter" });
    fireEvent.click(confirm);
  });
  await waitFor(() => expect(field.value).toBe(""));
  expect(judgeAskedPin).toHaveBeenCalledExactlyOnceWith("1111");
  fireEvent.change(field, { target: { value: "11112" } });
  expect(field.value).toBe("2");
});
