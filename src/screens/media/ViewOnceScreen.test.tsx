/*
 * Checks that a received view-once photo is deleted when its viewing ends, and that it stays while
 * it is unopened, held or covered. The helper open stores a JPEG with its message and renders the
 * screen, and view brings the photo up. The tests then shift the clock, hide the page or unmount,
 * and look at the cache folder and the stored message. Files go in the background, so their
 * absence is waited for and not read once.
 */
import { act, cleanup, fireEvent, screen, waitFor } from "@testing-library/react";
import { type ReactElement, useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { getMessage } from "@/db/local";
import { files } from "@/platform/files";
import { protectedBy } from "@/platform/screenProtection/index.web";
import { useMessages } from "@/store/messages";
import type { Message } from "@/types/message";
import { Coverable, cover } from "../../../test/cover";
import { isSettled } from "../../../test/editing";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { ViewOnceScreen } from "./ViewOnceScreen";

// Puts back the real clock and document.hidden, which the helpers below replace for the whole
// page.
afterEach(() => vi.restoreAllMocks());

const mediaUri = `${files.cacheDirectory}viewonce_1.jpg`;

type Back = Pick<Parameters<typeof ViewOnceScreen>[0], "onBack">;

/** Leaves as the shell does. */
function Stack({ onBack, draw }: Back & { draw: (back: Back) => ReactElement }) {
  const [isOpen, setOpen] = useState(true);
  // The spy hears of it first; then the screen is unmounted, so its own clean-up runs as part of
  // leaving.
  const back = () => {
    onBack();
    setOpen(false);
  };
  return isOpen ? draw({ onBack: back }) : null;
}

/** A photo that Ben has sent. */
async function open(fields: Partial<Message> = {}) {
  const onBack = vi.fn();
  await renderScreen(async () => {
    const ben = await addPerson("Ben");
    const canvas = new OffscreenCanvas(40, 30);
    // Nothing is drawn, but some browsers refuse convertToBlob on a canvas that has no context.
    canvas.getContext("2d");
    const blob = await canvas.convertToBlob({ type: "image/jpeg" });
    await files.writeBytes(mediaUri, new Uint8Array(await blob.arrayBuffer()));
    await useMessages.getState().append({
      id: "once",
      chatId: ben.orvelId,
      senderId: ben.orvelId,
      direction: "in",
      body: "[viewonce]\nfirst\nsecond",
      type: "view_once",
      mediaUri,
      createdAt: 1,
      ...fields,
    });
    return (
      <Coverable>
        <Stack
          onBack={onBack}
          draw={(back) => (
            <ViewOnceScreen contact={ben} mediaUri={mediaUri} messageId="once" {...back} />
          )}
        />
      </Coverable>
    );
  });
  return { onBack };
}

/**
 * The countdown is the sign that the photo itself is on screen, so tests may end the viewing from
 * here on.
 */
const view = async () => {
  fireEvent.click(await screen.findByRole("button", { name: "View now" }));
  await screen.findByText(/DELETES IN/);
  await isSettled();
};
/**
 * Picks out names that begin with dec_ or viewonce_: viewonce_1.jpg counts, edited_1.jpg doesn't.
 */
const copies = async () =>
  (await files.list(files.cacheDirectory)).filter((name) => /^(dec_|viewonce_)/.test(name));
const isGone = () => waitFor(async () => expect(await copies()).toEqual([]));

/**
 * Moves the clock ahead without waiting. The real function is bound before the spy takes its
 * place, or the fake would call itself without end.
 */
function passTime(ms: number): void {
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() + ms);
}

/**
 * Both steps are needed: the event carries no state, so a listener has to read document.hidden to
 * learn what happened.
 */
function leaveApp(): void {
  vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  document.dispatchEvent(new Event("visibilitychange"));
}

// The function in each row is called once the photo is open. For the back key that is cleanup,
// which unmounts the tree, so the screen's unmount has to do the deleting.
test.each<[string, () => void]>([
  ["CLOSE", () => void fireEvent.click(screen.getByText("CLOSE"))],
  ["the end of its time", () => passTime(30_000)],
  ["the back key", cleanup],
  ["another app", () => act(leaveApp)],
])("an opened photo is gone after %s", async (_, leave) => {
  await open();
  await view();
  // The marker line of the body isn't part of the caption, and both lines after it are.
  expect(screen.getByText(/first\s+second/)).toBeTruthy();
  expect(protectedBy.has("viewOnce")).toBe(true);
  leave();
  await isGone();
  expect(await getMessage("once")).toMatchObject({ deleted: true, body: "", mediaUri: null });
  // Capture is allowed again only on unmount, which three of the four ways haven't forced yet.
  cleanup();
  expect(protectedBy.has("viewOnce")).toBe(false);
});

test("the page names the sender as the chat does, also where that was opened before the name came", async () => {
  await renderScreen(async () => {
    const ben = await addPerson("Ben");
    // This contact has its id for a name while the store already knows Ben, so the title can only
    // be right if it comes from the store.
    const opened = { ...ben, name: ben.orvelId };
    return <ViewOnceScreen contact={opened} mediaUri="" messageId="once" onBack={() => {}} />;
  });
  await screen.findByText("Ben sent you a view-once media");
});

test("the time stands still under a finger, and then goes on", async () => {
  const { onBack } = await open();
  await view();
  const photo = screen.getByTestId("view-once-medium");
  fireEvent.mouseDown(photo, { button: 0 });
  await screen.findByText("PAUSED");
  await isSettled();
  // Twice the 30 seconds a photo has, so it would be gone if the pause didn't hold.
  passTime(60_000);
  await isSettled();
  fireEvent.mouseUp(photo, { button: 0 });
  // Either number is right, as part of the first second may have passed before the finger came
  // down.
  await screen.findByText(/DELETES IN (29|30)S/);
  expect(onBack).not.toHaveBeenCalled();
});

test("what covers the photo, such as a call, stops its time and takes nothing away", async () => {
  await open();
  await view();
  act(() => cover(true));
  await isSettled();
  passTime(60_000);
  await isSettled();
  act(() => cover(false));
  await screen.findByText(/DELETES IN (29|30)S/);
  expect(await copies()).not.toEqual([]);
});

test("who goes back before looking keeps the item, and an own one still leaves", async () => {
  await open();
  fireEvent.click(await screen.findByRole("button", { name: "Back" }));
  // The stored file is the only one: no dec_ copy is there before the photo is opened.
  expect(await copies()).toEqual(["viewonce_1.jpg"]);
  cleanup();

  await open({ direction: "out", senderId: undefined, deliveryStatus: "pending" });
  await view();
  cleanup();
  // Of an own item only what was made for viewing goes; the stored file stays, and the message
  // isn't marked as deleted.
  await waitFor(async () => expect(await copies()).toEqual(["viewonce_1.jpg"]));
  expect((await getMessage("once"))?.deleted).toBeFalsy();
});
