/*
 * Runs the whole shell from a start without an identity. One test hands on an exported file while
 * only the first page is there; the other leaves once the identity is made and starts twice more,
 * to see when the name is asked for. A new start is played by unmounting and rendering again, so
 * what the stores hold in memory stays.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { openFile } from "@/platform/openFile";
import { shareExported } from "@/screens/settings/backup/shareExported";
import { useIdentity } from "@/store/identity";
import { Phone, renderScreen } from "../../test/renderScreen";
import { Shell } from "./Shell";

vi.mock("@/platform/openFile", async (original) => ({
  ...(await original<object>()),
  canOpenFiles: async () => true,
  openFile: vi.fn(async () => {}),
}));

test("a backup that is made before the app is entered can be handed on", async () => {
  await renderScreen(async () => {
    await useIdentity.getState().reset();
    return <Shell storage="ready" />;
  });
  await screen.findByRole("button", { name: "Generate my identity" });
  const uri = `${files.cacheDirectory}backup`;
  await files.writeBytes(uri, new Uint8Array(1));
  const texts = { mimeType: "text/plain", title: "", doneTitle: "" };
  // Not awaited: the test only needs openFile to be reached, which the next line waits for.
  void shareExported({ uri, name: "backup", unread: [] }, texts);
  await vi.waitFor(() => expect(openFile).toHaveBeenCalled());
});

const HOME = "Your first conversation starts with a shared key.";

test("who left before the name was asked for is asked at the next start, until there is an answer", async () => {
  const shell = <Shell storage="ready" />;
  const press = async (name: string) =>
    fireEvent.click(await screen.findByRole("button", { name }));
  const { unmount } = await renderScreen(async () => {
    await useIdentity.getState().reset();
    return shell;
  });
  await press("Generate my identity");
  await screen.findByRole("button", { name: "Continue" }); // the page with the ID
  unmount();
  // Rendered directly, without the reset above, so this start finds the identity that the first
  // one made.
  const next = render(shell, { wrapper: Phone });
  await screen.findByText("What should we call you?");
  await press("Skip for now");
  await screen.findByText(HOME);
  next.unmount();
  // Skipping counts as an answer, so the third start goes straight to the home page.
  render(shell, { wrapper: Phone });
  await screen.findByText(HOME);
});
