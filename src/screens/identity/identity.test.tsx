import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { setFault } from "@/platform/faults";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";
import { renderScreen } from "../../../test/renderScreen";
import { CreateProfileScreen } from "./CreateProfileScreen";
import { ProfileScreen } from "./ProfileScreen";
import { ProfileSwitcherScreen } from "./ProfileSwitcherScreen";

afterEach(() => {
  setFault("sodium", null);
  setFault("secureStore.setItem", null);
});

const nothing = () => {};
const leads = {
  onBack: nothing,
  onAppIcon: nothing,
  onKeys: nothing,
  onDevices: nothing,
  onExport: nothing,
  onProfileSwitcher: nothing,
  onBackup: nothing,
};
const press = async (name: string | RegExp) =>
  fireEvent.click(await screen.findByRole("button", { name }));

test("without keys there is no new profile, and the screen says so and goes", async () => {
  const onBack = vi.fn();
  await renderScreen(() => {
    setFault("sodium", "fail");
    return <CreateProfileScreen onBack={onBack} onCreated={nothing} />;
  });
  await waitFor(() => expect(onBack).toHaveBeenCalledOnce());
  await press("OK");
  expect(useIdentity.getState().slotsList).toEqual(["self"]);
});

test("a profile needs a name, and one that can't be stored stays in the dialog", async () => {
  await renderScreen(<ProfileScreen {...leads} />);
  await press(/^Anna/);
  const field = await screen.findByLabelText("VISIBLE NAME");
  fireEvent.change(field, { target: { value: "   " } });
  await press("Save");
  await screen.findByText("Name cannot be empty.");
  await press("OK");
  fireEvent.change(field, { target: { value: " Ana " } });
  setFault("secureStore.setItem", "fail");
  await press("Save");
  await screen.findByText("Could not save profile.");
  await press("OK");
  expect(useIdentity.getState().displayName).toBe("Anna");
  setFault("secureStore.setItem", null);
  await press("Save");
  await screen.findByText("Profile Saved");
  expect(useIdentity.getState().displayName).toBe("Ana");
  await press("OK");
});

test("a status that can't be stored is kept in its dialog, which says so", async () => {
  await renderScreen(<ProfileScreen {...leads} />);
  await press("Add status…");
  fireEvent.change(await screen.findByRole("textbox"), { target: { value: "busy" } });
  setFault("secureStore.setItem", "fail");
  await press("Save");
  await screen.findByText("Something went wrong. Please try again.");
  await press("OK");
  expect(useIdentity.getState().profileStatus).toBe("");
  expect(screen.getByRole("textbox")).toHaveProperty("value", "busy");
});

test("who goes on while another profile opens isn't called back", async () => {
  const onBack = vi.fn();
  const { unmount } = await renderScreen(async () => {
    await useProfiles.getState().createProfile("Work", "#3b82f6");
    return <ProfileSwitcherScreen onBack={onBack} onCreateProfile={nothing} />;
  });
  await press("Profile Work");
  await press("Switch");
  unmount();
  await waitFor(() => expect(useIdentity.getState().displayName).toBe("Work"));
  await act(async () => {}); // the end of the switch has been heard of
  expect(onBack).not.toHaveBeenCalled();
});

test("the decoy offers no other profile", async () => {
  await renderScreen(<ProfileScreen {...leads} />);
  screen.getByText("Isolated profiles");
  await act(async () => usePreferences.setState({ duressActive: true }));
  expect(screen.queryByText("Isolated profiles")).toBeNull();
  expect(screen.queryByText("Create new identity")).toBeNull();
  await act(async () => usePreferences.setState({ duressActive: false }));
  expect(useProfiles.getState().activeSlotId).toBe("self");
});

test("a new profile is named after its Orvel ID, and becomes the active one", async () => {
  const onCreated = vi.fn();
  await renderScreen(<CreateProfileScreen onBack={nothing} onCreated={onCreated} />);
  const field = await screen.findByLabelText("Profile name");
  expect((field as HTMLInputElement).value).toMatch(/^[0-9a-z]{7}$/);
  fireEvent.change(field, { target: { value: "  " } });
  await press("Continue to the colour step");
  await press("Confirm and create profile");
  await waitFor(() => expect(onCreated).toHaveBeenCalledOnce());
  const { displayName, avatarColor, identity, slotsList } = useIdentity.getState();
  expect(displayName).toBe(identity?.orvelId.slice(0, 8).toLowerCase());
  expect(avatarColor).toBe("#8b5cf6");
  expect(slotsList).toEqual(["self", identity?.orvelId]);
});
