import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { recoveryPhrase } from "@/store/backup";
import { useIdentity } from "@/store/identity";
import { markPublished } from "@/store/identity/profileItems";
import { useProfiles } from "@/store/profiles";
import { renderScreen } from "../../../../test/renderScreen";
import { BackupScreen } from "../BackupScreen";

test("an identity that another profile has isn't restored: that profile is opened", async () => {
  const onBack = vi.fn();
  let phrase = "";
  const { identity } = await renderScreen(async () => {
    phrase = recoveryPhrase();
    const { createProfile, switchProfile } = useProfiles.getState();
    const { slotId } = await createProfile("Work", "#3b82f6");
    await markPublished(slotId);
    await switchProfile(slotId);
    return <BackupScreen onBack={onBack} />;
  });
  fireEvent.click(screen.getByRole("button", { name: "Restore from 32-word phrase" }));
  fireEvent.change(screen.getByRole("textbox"), { target: { value: phrase } });
  fireEvent.click(screen.getByRole("button", { name: "Restore identity" }));
  await screen.findByText(/The profile "Anna" has this identity already/);
  expect(onBack).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole("button", { name: "Open profile" }));
  await waitFor(() => expect(onBack).toHaveBeenCalledOnce());
  expect(useIdentity.getState()).toMatchObject({
    activeSlotId: "self",
    identity: { orvelId: identity.orvelId },
  });
});
