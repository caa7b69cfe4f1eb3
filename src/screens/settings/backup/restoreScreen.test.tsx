import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ApiError, lookupIdentityOn } from "@/api/identityDirectory";
import { decryptBackup, type OpenedBackup } from "@/crypto/backup";
import { recoveryPhrase, restorePhrase } from "@/store/backup";
import { buildPayload } from "@/store/backup/payload";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { markPublished } from "@/store/identity/profileItems";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";
import { WORDLIST_256 } from "@/wordlist256";
import { followChannel } from "../../../../test/fakeChannel";
import { renderScreen } from "../../../../test/renderScreen";
import { BackupScreen } from "../BackupScreen";

vi.mock("@/api/identityDirectory", { spy: true });
vi.mock("@/crypto/backup", { spy: true });
vi.mock("@/net/relayFetch", async (original) => ({
  ...(await original<typeof import("@/net/relayFetch")>()),
  awaitTorFor: async () => true,
}));
vi.mock("./pickBackup", () => ({ pickBackup: async () => ({}) }));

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
  screen.getByText(/holds only the profile that is open/);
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

test("words that no relay knows can be checked, and stay in their field", async () => {
  vi.mocked(lookupIdentityOn).mockRejectedValueOnce(new ApiError(404, "unknown"));
  const { identity } = await renderScreen(async () => {
    await followChannel("News", true);
    await useChannels.getState().hydrateSubscribed();
    return <BackupScreen onBack={() => {}} />;
  });
  expect(screen.queryByText(/holds only the profile that is open/)).toBeNull();
  screen.getByText(/^Your own channels/);
  fireEvent.click(screen.getByRole("button", { name: "Restore from 32-word phrase" }));
  const words = WORDLIST_256.slice(0, 32).join(" ");
  fireEvent.change(screen.getByRole("textbox"), { target: { value: words } });
  fireEvent.click(screen.getByRole("button", { name: "Restore identity" }));
  await screen.findByText(/The relay doesn't know this identity/);
  fireEvent.click(screen.getByRole("button", { name: "Check" }));
  await waitFor(() => expect(screen.queryByText(/The relay doesn't know/)).toBeNull());
  expect(screen.getByRole("textbox")).toHaveProperty("value", words);
  expect(useIdentity.getState().identity?.orvelId).toBe(identity.orvelId);
});

test("the question about unknown words never shows in the decoy, however late the relay answers", async () => {
  vi.mocked(lookupIdentityOn).mockImplementationOnce(async () => {
    await usePreferences.getState().setDuress(true);
    throw new ApiError(404, "unknown");
  });
  await renderScreen(<BackupScreen onBack={() => {}} />);
  const mayBeUnknown = vi.fn(async () => false);
  const restoring = restorePhrase(WORDLIST_256.slice(0, 32), async () => true, mayBeUnknown);
  await expect(restoring).rejects.toThrow();
  expect(mayBeUnknown).not.toHaveBeenCalled();
});

test.each([
  ["one that is too old to know the timers", true],
  ["a new one", false],
])("after a restore from %s, it says when messages no longer disappear", async (_, isOld) => {
  await renderScreen(<BackupScreen onBack={() => {}} />);
  const { timers, ...payload } = (await buildPayload()).payload;
  const file = JSON.parse(JSON.stringify(isOld ? payload : { ...payload, timers }));
  vi.mocked(decryptBackup).mockResolvedValueOnce(file as OpenedBackup);
  fireEvent.click(screen.getByRole("button", { name: "Restore from .orvelbak file" }));
  const passphrase = await screen.findByLabelText("Passphrase");
  fireEvent.change(passphrase, { target: { value: "a horse in the rain" } });
  fireEvent.click(screen.getByRole("button", { name: "Decrypt & restore" }));
  const outcome = await screen.findByText(/restored with 0 contact/);
  expect(/Disappearing messages are off/.test(outcome.textContent ?? "")).toBe(isOld);
  fireEvent.click(screen.getByRole("button", { name: "OK" }));
});

test("the first run speaks of no backup: it shows the two ways to restore one", async () => {
  await renderScreen(<BackupScreen onBack={() => {}} onRestored={() => {}} />);
  const [, ...ways] = screen.getAllByRole("button").map((button) => button.textContent);
  expect(ways).toEqual(["Restore from .orvelbak file", "Restore from 32-word phrase"]);
  expect(screen.queryByText("NO BACKUP YET")).toBeNull();
});
