/*
 * Drives the alerts from outside React, by plain calls, and answers them through the host as a
 * user would. Holding and releasing plays the lock, and the release says whether the decoy or the
 * real app opens. The tests wait until an answered alert is gone before they go on, as the next
 * one takes its place.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { usePreferences } from "@/store/preferences";
import { Phone } from "../../test/renderScreen";
import { takesTap } from "../../test/takesTap";
import { alertOnLock, holdAlerts, releaseAlerts, themedAlert } from "./themedAlert";

const host = () => render(<Phone />);
/**
 * Waits for the button, so it can be called before the alert has appeared. The click goes straight
 * to the element, whatever may lie over it.
 */
const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));
const gone = (title: string) => waitFor(() => expect(screen.queryByText(title)).toBeNull());

test("alerts raised early wait for the host and come one at a time", async () => {
  // Raised from within a handler while "Second" already waits, so it has to come after that one.
  const first = vi.fn(() => themedAlert("Third"));
  themedAlert("First", "message", [{ text: "Go", onPress: first }]);
  themedAlert("Second");
  host();
  await screen.findByText("First");
  expect(screen.queryByText("Second")).toBeNull();
  await press("Go");
  await screen.findByText("Second");
  expect(first).toHaveBeenCalledOnce();
  await press("OK");
  await screen.findByText("Third");
  await press("OK");
  await gone("Third");
});

test("a double tap runs its handler once and leaves the next alert", async () => {
  host();
  const onPress = vi.fn();
  themedAlert("First", undefined, [{ text: "Go", onPress }]);
  themedAlert("Second");
  const button = await screen.findByRole("button", { name: "Go" });
  fireEvent.click(button);
  // Hits the same element again after its alert was answered. It must not count as an answer to
  // "Second".
  fireEvent.click(button);
  await screen.findByText("Second");
  // Gives a wrongly dismissed "Second" the time to vanish. Checked at once, it would still be
  // there either way.
  await new Promise((resolve) => setTimeout(resolve, 250));
  expect(screen.queryByText("Second")).not.toBeNull();
  expect(onPress).toHaveBeenCalledOnce();
  await press("OK");
  await gone("Second");
});

test("an alert shows that it works until its work has ended, also behind the lock", async () => {
  host();
  let end = () => {};
  // Hands the promise's resolver to `end`, so the test decides when the work is over.
  const work = vi.fn(() => new Promise<void>((resolve) => (end = resolve)));
  themedAlert("Join?", undefined, [{ text: "Join", work }]);
  await press("Join");
  await screen.findByRole("button", { name: "Join", busy: true });
  await press("Join");
  // Takes the alert away while its work still runs. The dismissal that follows the work then
  // concerns an alert that is no longer shown, and must not disturb the next.
  holdAlerts();
  await gone("Join?");
  end();
  // The host attached its dismissal to this promise before the test awaits it, so that has run
  // before the alerts are released.
  await work.mock.results[0]?.value;
  releaseAlerts({ isDecoy: false });
  themedAlert("Next");
  await screen.findByText("Next");
  expect(work).toHaveBeenCalledOnce();
  await press("OK");
  await gone("Next");
});

test("a double tap on what asks first doesn't answer, too", async () => {
  host();
  themedAlert("Delete all messages?", undefined, [{ text: "Delete", style: "destructive" }]);
  const button = await screen.findByRole("button", { name: "Delete" });
  // At first the button takes no tap, since the second half of a double tap would land on it. It
  // does so shortly after.
  expect(takesTap(button)).toBe(false);
  await waitFor(() => expect(takesTap(button)).toBe(true));
  await press("Delete");
  await gone("Delete all messages?");
});

test("an alert that follows another can be answered as soon as it is there", async () => {
  host();
  themedAlert("First");
  themedAlert("Second");
  await screen.findByText("First");
  // Clicks within the very change that brings "Second" into the page, sooner than polling could.
  // If the button were still closed to taps then, the click would be lost and the alert would
  // stay.
  const observer = new MutationObserver(() => {
    if (!screen.queryByText("Second")) return;
    // Before the click, whose own changes would otherwise call this again.
    observer.disconnect();
    screen.getByRole("button", { name: "OK" }).click();
  });
  observer.observe(document.body, { childList: true, subtree: true, characterData: true });
  await press("OK");
  await screen.findByText("Second");
  await gone("Second");
});

test("the back key runs only what the cancel button carries", async () => {
  host();
  const remove = vi.fn();
  const cancel = vi.fn();
  themedAlert("Delete?", undefined, [
    { text: "Delete", style: "destructive", onPress: remove },
    { text: "Keep", style: "cancel", onPress: cancel },
  ]);
  await waitFor(() => {
    fireEvent.keyUp(document, { key: "Escape" }); // heard once the alert has faded in
    expect(cancel).toHaveBeenCalled();
  });
  await gone("Delete?");
  expect(cancel).toHaveBeenCalledOnce();
  expect(remove).not.toHaveBeenCalled();
});

test("a locked app shows only what the lock asks, and the decoy nothing of before", async () => {
  host();
  holdAlerts();
  themedAlert("Restored");
  alertOnLock("Erase everything?");
  await screen.findByText("Erase everything?");
  await press("OK");
  await gone("Erase everything?");
  // Opening the decoy doesn't drop "Restored": it goes on waiting until the real app is opened
  // below.
  releaseAlerts({ isDecoy: true });
  themedAlert("In the decoy");
  await screen.findByText("In the decoy");
  await press("OK");
  await gone("In the decoy");
  // Asked only after the decoy's own alert has come and gone, when a waiting one would have had
  // its turn.
  expect(screen.queryByText("Restored")).toBeNull();
  releaseAlerts({ isDecoy: false });
  await screen.findByText("Restored");
  await press("OK");
  await gone("Restored");
});

test("what was left open in the decoy comes back there, and is never asked outside", async () => {
  host();
  themedAlert("Of the user's own");
  holdAlerts();
  // Switched while the alerts are held, so that none shows between the two states.
  usePreferences.setState({ duressActive: true });
  releaseAlerts({ isDecoy: true });
  themedAlert("Delete PIN?");
  // Locked and opened again within the decoy: the open question has to return. The next lock leads
  // out of it, and there it must not.
  holdAlerts();
  releaseAlerts({ isDecoy: true });
  await screen.findByText("Delete PIN?");
  holdAlerts();
  usePreferences.setState({ duressActive: false });
  releaseAlerts({ isDecoy: false });
  await screen.findByText("Of the user's own");
  await press("OK");
  await gone("Of the user's own");
  expect(screen.queryByText("Delete PIN?")).toBeNull();
});
