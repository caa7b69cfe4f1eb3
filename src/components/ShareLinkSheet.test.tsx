/*
 * Checks which text leaves the sheet, and by which way: `navigator.share` where it exists, else
 * the clipboard. Each test puts its own `share` on the shared `navigator`, and it is deleted after
 * each so that the next starts without one.
 */
import { fireEvent, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { clipboard } from "@/platform/clipboard";
import { renderScreen } from "../../test/renderScreen";
import { ShareLinkSheet } from "./ShareLinkSheet";

afterEach(() => Reflect.deleteProperty(navigator, "share"));

// The first share is rejected as if the user had dismissed it. That must not count as a missing
// share sheet, so nothing may be written to the clipboard.
test("a link goes to the share sheet, or else to the clipboard", async () => {
  const write = vi.spyOn(clipboard, "write").mockResolvedValue();
  const share = vi.fn().mockRejectedValue(new Error("dismissed"));
  await renderScreen(
    <ShareLinkSheet visible onClose={() => {}} link="corvane://x" shareMessage="Join us" />,
  );
  const press = () => fireEvent.click(screen.getByRole("button", { name: "Share via app…" }));

  Object.assign(navigator, { share });
  press();
  await vi.waitFor(() => expect(share).toHaveBeenCalledWith({ text: "Join us\ncorvane://x" }));
  expect(write).not.toHaveBeenCalled();
  await new Promise((resolve) => setTimeout(resolve)); // of two taps at once only the first counts

  // Without `share` the same press copies the whole message, not just the link, and marks it as
  // sensitive.
  Reflect.deleteProperty(navigator, "share");
  press();
  await screen.findByText("Link copied");
  expect(write).toHaveBeenCalledExactlyOnceWith("Join us\ncorvane://x", { sensitive: true });
});

// With no `shareMessage` the text begins with the link itself, without an empty line before it.
test("what to do where the link doesn't open the app is sent behind it", async () => {
  const share = vi.fn().mockResolvedValue(undefined);
  Object.assign(navigator, { share });
  await renderScreen(
    <ShareLinkSheet visible onClose={() => {}} link="corvane://x" ifNotOpened="Paste it" />,
  );
  fireEvent.click(screen.getByRole("button", { name: "Share via app…" }));
  await vi.waitFor(() => expect(share).toHaveBeenCalledWith({ text: "corvane://x\nPaste it" }));
});
