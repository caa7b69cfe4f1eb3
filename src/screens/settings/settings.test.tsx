/*
 * Drives the settings pages through the rendered screens, as a user would, and checks the outcome
 * both on the page and in the stores. A test can hand renderScreen a callback, which prepares
 * contacts, preferences or faults and then returns the element to show. The stores are shared by
 * the tests in this file, so the decoy flag and the two connection stores are put back after each
 * one. Several tests switch the decoy on and check what then disappears or isn't kept.
 */
import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { useConnectionDiag } from "@/net/diagnostics";
import { useTorConnection } from "@/net/torSettings";
import { setFault } from "@/platform/faults";
import { launcherIcon } from "@/platform/launcherIcon";
import { notifications } from "@/platform/notifications";
import { installDistributors } from "@/platform/unifiedPush/index.web";
import { useContacts } from "@/store/contacts";
import { usePreferences } from "@/store/preferences";
import { ss } from "@/utils/secureStore";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { AppIconScreen } from "./AppIconScreen";
import { NotificationsScreen } from "./NotificationsScreen";
import { PrivacyScreen } from "./PrivacyScreen";
import { TorConnectionScreen } from "./TorConnectionScreen";

/**
 * The screens ask for these callbacks, but no test here looks at where they lead.
 */
const nothing = () => {};
const leads = {
  onTab: nothing,
  onProfile: nothing,
  onBlocked: nothing,
  onTorConnection: nothing,
  onRelay: nothing,
  onBackup: nothing,
  onNotifications: nothing,
  onExport: nothing,
  onLock: nothing,
  onDevices: nothing,
  onPanic: nothing,
};
/** Windows take no tap in their first moment. */
const press = (role: string, name: string | RegExp) =>
  waitFor(() => userEvent.click(screen.getByRole(role, { name })));

// Faults aren't lifted here: a test that sets one has to clear it itself, or it carries over to
// the next.
afterEach(() => {
  usePreferences.setState({ duressActive: false });
  useTorConnection.setState(useTorConnection.getInitialState());
  useConnectionDiag.setState(useConnectionDiag.getInitialState());
});

test("keywords and mutes can be changed, but not while all notifications are off", async () => {
  await renderScreen(async () => {
    const ben = await addPerson("Ben");
    await useContacts.getState().muteContact(ben.orvelId, true);
    // With the contact mute above, this makes three muted entries: Ben, the chat with Ben, and a
    // group that has no record. The page counts that group too, hence the 3 expected below.
    await usePreferences.getState().set("mutedChats", [ben.orvelId, "a group that is gone"]);
    return <NotificationsScreen onBack={nothing} />;
  });
  await press("button", "+ add");
  // The spaces and the capital are there on purpose: the stored keyword is expected to be plain
  // "fire".
  await userEvent.keyboard("  Fire {Enter}");
  await press("button", "+ add");
  // The same word again, this time without Enter. It is handed in when the field loses focus, and
  // the list must still hold "fire" just once.
  await userEvent.keyboard("fire");
  await press("switch", "Sound"); // leaves the field
  const { notifKeywords, notifSound } = usePreferences.getState();
  expect(notifKeywords).toEqual(["urgente", "multisig", "audit", "fire"]);
  // The press that took the focus from the field must also have reached the switch.
  expect(notifSound).toBe(false);

  expect(screen.getByText("MUTED · 3")).toBeTruthy();
  // Ben's two entries give two buttons of the same name, so getByRole would throw here. Either one
  // will do, and the count falls by one.
  await userEvent.click(screen.getAllByRole("button", { name: "UNMUTE: Ben" })[0] as Element);
  await screen.findByText("MUTED · 2"); // the same person's chat
  await press("switch", "Notifications");
  // The button stays on the page while notifications are off; it is marked as disabled, not
  // removed.
  const unmute = screen.getByRole("button", { name: "UNMUTE: Ben" });
  expect(unmute.getAttribute("aria-disabled")).toBe("true");
});

test("a keyword that was being typed is kept when the page is left, but not by the decoy", async () => {
  // The list starts with three keywords, so the slice leaves just those that were added.
  const keywords = () => usePreferences.getState().notifKeywords.slice(3);
  const { unmount } = await renderScreen(<NotificationsScreen onBack={nothing} />);
  await press("button", "+ add");
  await userEvent.keyboard("fire");
  // There was no Enter and no press elsewhere, so unmounting alone has to save the word.
  unmount();
  expect(keywords()).toEqual(["fire"]);

  const next = await renderScreen(<NotificationsScreen onBack={nothing} />);
  await press("button", "+ add");
  await userEvent.keyboard("source");
  // Awaited before the unmount, so that the decoy is already on when the page hands in what was
  // typed.
  await usePreferences.getState().setDuress(true);
  next.unmount();
  // Neither "source" nor the earlier "fire" may be in the list while the decoy is on.
  expect(keywords()).toEqual([]);
});

test("a disguise shows on the page and takes notifications away; one that fails leaves the old icon", async () => {
  const dismissAll = vi.spyOn(notifications, "dismissAll");
  await renderScreen(<AppIconScreen onBack={nothing} />);
  // Calls made while rendering don't count; toHaveBeenCalledOnce below is to measure the choice of
  // icon alone.
  dismissAll.mockClear();
  await press("radio", "Calculator");
  await waitFor(() => expect(document.title).toBe("Calculator"));
  await waitFor(() => expect(dismissAll).toHaveBeenCalledOnce());
  expect(launcherIcon.current()).toBe("Calculator");
  // The next change of icon fails. The page answers with a dialog, which the OK below closes, and
  // the earlier choice stays checked.
  setFault("launcherIcon.set", "fail");
  await press("radio", "Mint");
  await press("button", "OK");
  expect(screen.getByRole("radio", { name: "Calculator" }).getAttribute("aria-checked")).toBe(
    "true",
  );
  setFault("launcherIcon.set", null);
  await press("radio", "Dark");
  await waitFor(() => expect(document.title).toBe("Corvane"));
  // "Dark" isn't a disguise: the title is the app's own again, and null stands for having none.
  expect(launcherIcon.current()).toBeNull();
});

test("bridges of one's own are checked, and the decoy shows neither log nor error", async () => {
  useTorConnection.setState({ bridgesAvailable: true });
  useConnectionDiag.setState({ lastError: "relay: refused" });
  await renderScreen(<TorConnectionScreen onBack={nothing} />);
  expect(screen.getByText("relay: refused")).toBeTruthy();
  await press("radio", /^My own bridges/);
  // Nothing was typed into the field, so this must end in an error; either wording is accepted.
  await press("button", "Apply");
  await screen.findByText(/no valid bridge line|could not be applied/);
  // Set while the page is open: the error has to vanish from a mounted screen, not just be missing
  // from a new one.
  usePreferences.setState({ duressActive: true });
  await waitFor(() => expect(screen.queryByText("relay: refused")).toBeNull());
});

test("bridges chosen in the decoy reach neither Tor nor the real settings, and none shows there", async () => {
  // `as const` makes the list read-only, so it is spread into a new array for the store. This
  // object also serves as the expected value at the end.
  const own = { mode: "custom", transport: "custom", custom: ["192.0.2.7:443"] } as const;
  await renderScreen(async () => {
    setFault("tor", null); // with one that can use bridges
    useTorConnection.setState({ ...own, custom: [...own.custom], bridgesAvailable: true });
    usePreferences.setState({ duressActive: true });
    return <TorConnectionScreen onBack={nothing} />;
  });
  // The stored mode is "custom", yet the decoy's page starts out with the automatic one chosen.
  expect(screen.getByRole("radio", { checked: true }).textContent).toMatch(/^Automatic/);
  await press("radio", /^My own bridges/);
  const field = screen.getByRole("textbox");
  // The user's own bridge must not be filled in here.
  expect(field).toHaveProperty("value", "");
  await userEvent.type(field, "192.0.2.8:443");
  await press("button", "Apply");
  await screen.findByText(/^Done/);
  expect(screen.getByText("Your bridges")).toBeTruthy();
  // The page has said that it is done, and still the real store holds the old bridges and nothing
  // has been written to secure storage.
  expect(useTorConnection.getState()).toMatchObject(own);
  expect(await ss.get("orvel.torConnection")).toBeNull();
});

test("bridges that can't be used are told of, and nothing says that Tor is connected by them", async () => {
  // Registered before anything can fail, so the fault is lifted even if an expectation below
  // throws.
  onTestFinished(() => setFault("tor.startTransports", null));
  await renderScreen(async () => {
    setFault("tor", null);
    setFault("tor.startTransports", "fail");
    useTorConnection.setState({ mode: "direct", bridgesAvailable: true, progress: 100 });
    return <TorConnectionScreen onBack={nothing} />;
  });
  // getByText throws when it finds nothing, so this line is itself a check: the page must first
  // say that it is connected, or the absence tested at the end would prove nothing.
  screen.getByText("Connected to the Tor network");
  await press("radio", /^obfs4/);
  await press("button", "Apply");
  await screen.findByText("The settings could not be applied.");
  expect(screen.queryByText("Connected to the Tor network")).toBeNull();
});

test("the settings name the app that wakes this one", async () => {
  // Two distributors, so that the page has a choice to offer and the name it shows depends on the
  // one picked.
  installDistributors("io.heckel.ntfy", "org.unifiedpush.distributor.sunup");
  await renderScreen(<PrivacyScreen {...leads} />);
  const toggle = /UnifiedPush/;
  await press("switch", toggle);
  await waitFor(() => userEvent.click(screen.getByText("Sunup")));
  await screen.findByText(/^On with Sunup/);
  // The second press turns it off again, and the general hint takes the place of the chosen app's
  // name.
  await press("switch", toggle);
  await screen.findByText(/uses the distributor app you choose/);

  expect(screen.getByText("Panic mode")).toBeTruthy();
  usePreferences.setState({ duressActive: true });
  await waitFor(() => expect(screen.queryByText("Panic mode")).toBeNull());
});
