/*
 * Drives the stores directly and checks which notice the user gets to see. Most tests mount the
 * whole home screen, so that the ranking between notices takes part; the last one mounts the
 * update banner alone. Changes go in through setState or the stores' own actions inside act, and
 * the checks read visible text, button names and screen reader announcements.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { AccessibilityInfo } from "react-native";
import { expect, test, vi } from "vitest";
import { useAppVersion } from "@/store/appVersion";
import { noteRestored, useRestoredIdentity } from "@/store/backup/restoredIdentity";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { homeLeads } from "../../../../test/homeLeads";
import { addPerson, renderScreen } from "../../../../test/renderScreen";
import { HomeScreen } from "../HomeScreen";
import { UpdateBanner } from "./UpdateBanner";

test("only the most urgent notice shows, also above the chats, and without program text", async () => {
  await renderScreen(<HomeScreen showArchived={false} {...homeLeads} />);
  // Gathers the notices on screen by a piece of their text. A missing one gives null and is
  // filtered out, so comparing the whole array also proves that no other listed notice stands
  // beside the expected one.
  const shown = () =>
    [/REGISTRATION FAILED/, /Notifications are off/, /99\.0\.0/, /notifications show/, /Identity c/]
      .map((text) => screen.queryByText(text)?.textContent)
      .filter(Boolean);
  // Whether notifications are blocked is answered by a promise, so a notice that rests on it can't
  // be there at the first render.
  await waitFor(() => expect(shown()).toHaveLength(1));
  act(() => {
    useAppVersion.setState({ latestVersion: "99.0.0" });
    // Raw error text as the store may hold it; the notice has to put it in words for the user.
    const publishError = "[fetchPowChallenge] Error: relay_unreachable";
    useIdentity.setState({ publishStatus: "failed", publishError, publishRetryAfterMs: null });
  });
  expect(shown()).toEqual(["IDENTITY REGISTRATION FAILED"]);
  expect(screen.queryByText(/relay_unreachable/)).toBeNull();
  screen.getByRole("button", { name: "Add my first contact" });
  // With a contact the empty state gives way to the list, and the notice must survive that.
  await act(() => addPerson("Ben"));
  expect(shown()).toEqual(["IDENTITY REGISTRATION FAILED"]);
});

test("a screen reader hears of a failed registration, but not with every attempt", async () => {
  const announce = vi.spyOn(AccessibilityInfo, "announceForAccessibility");
  await renderScreen(<HomeScreen showArchived={false} {...homeLeads} />);
  // The second "failed" stands for another attempt that went wrong.
  for (const publishStatus of ["failed", "publishing", "failed"] as const) {
    await act(async () => useIdentity.setState({ publishStatus }));
  }
  // The dot after the title demands at least one more character, so the reason has to be spoken
  // too.
  expect(announce).toHaveBeenCalledExactlyOnceWith(
    expect.stringMatching(/^IDENTITY REGISTRATION FAILED\. ./),
  );
});

// A null time means that no backup was involved. Months count from 0 in Date.UTC, so 4 is May, and
// noon keeps the 3rd in nearly all time zones.
test.each([
  ["the 32 words", null, /Your contacts didn't come back/],
  ["a backup", Date.UTC(2026, 4, 3, 12), /backup is from.*3.*2026.*have met since/],
])(
  "after a restore from %s it says whom to add again, until that is closed",
  async (_, backupAt, text) => {
    await renderScreen(async ({ orvelId }) => {
      await noteRestored("self", { orvelId, backupAt }, true);
      await useRestoredIdentity.getState().load();
      return <HomeScreen showArchived={false} {...homeLeads} />;
    });
    screen.getByText(text);
    await act(() => addPerson("Ben"));
    screen.getByText(text);
    fireEvent.click(screen.getByRole("button", { name: "Close" }));
    expect(screen.queryByText(text)).toBeNull();
    // Loading again must not bring back what was closed.
    await act(() => useRestoredIdentity.getState().load());
    expect(screen.queryByText(text)).toBeNull();
  },
);

test("the decoy tells of a new version, but not that a relay of one's own asks for it", async () => {
  await renderScreen(<UpdateBanner />);
  // Both versions are set: the relay's 99.1.0 wins until duress is active, then 99.0.0 is told
  // instead.
  act(() => useAppVersion.setState({ latestVersion: "99.0.0", relayMinVersion: "99.1.0" }));
  screen.getByText(/^Your relay asks for version 99\.1\.0/);
  act(() => usePreferences.setState({ duressActive: true }));
  screen.getByText("New version available: 99.0.0");
  fireEvent.click(screen.getByRole("button", { name: "Dismiss" }));
  expect(screen.queryByText(/99\./)).toBeNull();
});
