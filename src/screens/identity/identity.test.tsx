/*
 * Drives the profile screens as a user would, by labels and button names, and then looks at the
 * stores to see what was really kept. Failures are provoked through named faults, and slow work
 * through promises that a test resolves when it wants. Many cases are about timing: a photo, a
 * save or a switch that ends after the user has moved on. Most begin with the profile "Anna" in
 * the slot "self".
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { takeBackStep } from "@/components/backSteps";
import { setFault } from "@/platform/faults";
import { pickers } from "@/platform/pickers";
import type { PickedFile } from "@/platform/pickers/types";
import { samplePicture } from "@/screens/gallery/samplePicture";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";
import { renderScreen } from "../../../test/renderScreen";
import { CreateProfileScreen } from "./CreateProfileScreen";
import { ProfileScreen } from "./ProfileScreen";
import { ProfileSwitcherScreen } from "./ProfileSwitcherScreen";

// A fault stays set until it is cleared, so a test that fails halfway would otherwise break the
// ones after it.
afterEach(() => {
  setFault("sodium", null);
  setFault("secureStore.setItem", null);
});

const nothing = () => {};
/**
 * Ways out of the profile screen that these tests don't follow, shared to keep each render short.
 */
const leads = {
  onBack: nothing,
  onAppIcon: nothing,
  onKeys: nothing,
  onDevices: nothing,
  onExport: nothing,
  onProfileSwitcher: nothing,
  onBackup: nothing,
};
/**
 * Waits for the button to appear, so it can be used right after a step that opens a dialog.
 */
const press = async (name: string | RegExp) =>
  fireEvent.click(await screen.findByRole("button", { name }));

test("without keys there is no new profile, and the screen says so and goes", async () => {
  const onBack = vi.fn();
  await renderScreen(() => {
    // Set before the element is made, so the fault is in force by the time the screen's effects
    // run.
    setFault("sodium", "fail");
    return <CreateProfileScreen onBack={onBack} onCreated={nothing} />;
  });
  await waitFor(() => expect(onBack).toHaveBeenCalledOnce());
  await press("OK");
  // Only the first slot is there, so the failed attempt left no half-made profile in the list.
  expect(useIdentity.getState().slotsList).toEqual(["self"]);
});

test("a profile needs a name, and one that can't be stored stays in the dialog", async () => {
  await renderScreen(<ProfileScreen {...leads} />);
  await press(/^Anna/);
  const field = await screen.findByLabelText("VISIBLE NAME");
  // Spaces alone must count as an empty name.
  fireEvent.change(field, { target: { value: "   " } });
  await press("Save");
  await screen.findByText("Name cannot be empty.");
  await press("OK");
  // The spaces around the name show that it is trimmed: the store is expected to hold "Ana" in the
  // end.
  fireEvent.change(field, { target: { value: " Ana " } });
  setFault("secureStore.setItem", "fail");
  await press("Save");
  await screen.findByText("Could not save profile.");
  await press("OK");
  // The failed write must not have changed the name in memory either.
  expect(useIdentity.getState().displayName).toBe("Anna");
  setFault("secureStore.setItem", null);
  // The same dialog is saved again without typing anew, which works only if it stayed open and
  // kept its text.
  await press("Save");
  await screen.findByText("Profile Saved");
  expect(useIdentity.getState().displayName).toBe("Ana");
  await press("OK");
});

/** Opens "Edit Profile", types a name and asks for a photo, which comes when the result is called. */
async function choosePhoto(): Promise<() => void> {
  const picture = { uri: samplePicture(400, 300), width: 400, height: 300 };
  // Filled by the promise's executor, which runs at once, so the real resolver is in place before
  // it is returned.
  let arrive = () => {};
  const picked = new Promise<PickedFile[]>((resolve) => {
    arrive = () => resolve([picture]);
  });
  // The picker answers with the pending promise, which lets a test do other things before the
  // photo arrives.
  vi.spyOn(pickers, "pickPictures").mockReturnValue(picked);
  await renderScreen(<ProfileScreen {...leads} />);
  await press(/^Anna/);
  // The changed name lets a test see later whether the sheet kept its input.
  fireEvent.change(await screen.findByLabelText("VISIBLE NAME"), { target: { value: "Ana" } });
  await press("Gallery");
  await screen.findByRole("dialog"); // it hears the back key once it has come up
  return arrive;
}

test.each([
  ["phone's", () => fireEvent.keyUp(document, { key: "Escape" })],
  ["browser's", () => act(() => void takeBackStep())],
])("the %s back key ends the crop of the own photo alone", async (_, goBack) => {
  const arrive = await choosePhoto();
  arrive();
  await screen.findByText("Adjust your photo");
  goBack();
  await waitFor(() => expect(screen.queryByText("Adjust your photo")).toBeNull());
  // The sheet below is still open with its unsaved name, so the step back closed the crop and
  // nothing else.
  expect(screen.getByLabelText("VISIBLE NAME")).toHaveProperty("value", "Ana");
});

test("a photo that comes after the sheet was closed doesn't lie over it at its next opening", async () => {
  const arrive = await choosePhoto();
  fireEvent.click(screen.getAllByRole("button", { name: "Cancel" })[0] as HTMLElement);
  // The sheet has to be gone before the photo arrives, or the test would cover another case.
  await waitFor(() => expect(screen.queryByLabelText("VISIBLE NAME")).toBeNull());
  // The async `act` lets what follows the promise run before the sheet is opened again.
  await act(async () => arrive());
  await press(/^Anna/);
  await screen.findByLabelText("VISIBLE NAME");
  expect(screen.queryByText("Adjust your photo")).toBeNull();
});

test("nor does one that comes while the sheet is being saved", async () => {
  const arrive = await choosePhoto();
  let end = () => {};
  // Holds the save open, so that the photo is sure to arrive between its start and its end.
  const saving = new Promise<void>((resolve) => {
    end = resolve;
  });
  // Only the next call is replaced. It stores nothing, so the button further down still begins
  // with "Anna".
  const save = vi.spyOn(useIdentity.getState(), "updateProfile").mockReturnValueOnce(saving);
  await press("Save");
  await act(async () => arrive());
  await act(async () => end());
  await press("OK");
  await press(/^Anna/);
  await screen.findByLabelText("VISIBLE NAME");
  expect(screen.queryByText("Adjust your photo")).toBeNull();
  save.mockRestore();
});

test("a status that can't be stored is kept in its dialog, which says so", async () => {
  await renderScreen(<ProfileScreen {...leads} />);
  await press("Add status…");
  fireEvent.change(await screen.findByRole("textbox"), { target: { value: "busy" } });
  setFault("secureStore.setItem", "fail");
  await press("Save");
  await screen.findByText("Something went wrong. Please try again.");
  await press("OK");
  // Store and dialog are checked apart: the status stays unset, yet the typed text isn't lost.
  expect(useIdentity.getState().profileStatus).toBe("");
  expect(screen.getByRole("textbox")).toHaveProperty("value", "busy");
});

test("who goes on while another profile opens isn't called back", async () => {
  const onBack = vi.fn();
  const { unmount } = await renderScreen(async () => {
    // The second profile is created before the screen is made, so there is one to switch to.
    await useProfiles.getState().createProfile("Work", "#3b82f6");
    return <ProfileSwitcherScreen onBack={onBack} onCreateProfile={nothing} />;
  });
  await press("Profile Work");
  await press("Switch");
  // Leaves at once, without waiting for the switch that the press has begun.
  unmount();
  await waitFor(() => expect(useIdentity.getState().displayName).toBe("Work"));
  // Gives a late callback the chance to run. Without this the check below could pass merely by
  // being too early.
  await act(async () => {}); // the end of the switch has been heard of
  expect(onBack).not.toHaveBeenCalled();
});

test("the decoy offers no other profile", async () => {
  await renderScreen(<ProfileScreen {...leads} />);
  screen.getByText("Isolated profiles");
  // Changed while the screen is open, so the entries must vanish without a new mount.
  await act(async () => usePreferences.setState({ duressActive: true }));
  expect(screen.queryByText("Isolated profiles")).toBeNull();
  expect(screen.queryByText("Create new identity")).toBeNull();
  // Set back here because the store is shared with the tests that follow.
  await act(async () => usePreferences.setState({ duressActive: false }));
  expect(useProfiles.getState().activeSlotId).toBe("self");
});

test("a new profile is named after its Orvel ID, and becomes the active one", async () => {
  const onCreated = vi.fn();
  await renderScreen(<CreateProfileScreen onBack={nothing} onCreated={onCreated} />);
  const field = await screen.findByLabelText("Profile name");
  expect((field as HTMLInputElement).value).toMatch(/^[0-9a-z]{7}$/);
  // A blank name is allowed here, unlike in the profile dialog: the profile is then named after
  // its own ID.
  fireEvent.change(field, { target: { value: "  " } });
  await press("Continue to the colour step");
  await press("Confirm and create profile");
  // The stores are read only after this callback, when the new profile has become the active one.
  await waitFor(() => expect(onCreated).toHaveBeenCalledOnce());
  const { displayName, avatarColor, identity, slotsList } = useIdentity.getState();
  expect(displayName).toBe(identity?.orvelId.slice(0, 8).toLowerCase());
  expect(avatarColor).toBe("#8b5cf6");
  // The new slot is called by the full Orvel ID and is added after the first.
  expect(slotsList).toEqual(["self", identity?.orvelId]);
});
