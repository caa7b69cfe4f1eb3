/*
 * Drives the screen that sends view-once photos, videos and voice notes, in a browser and from the
 * pick to the stored message. The helpers build on one another: open renders the screen,
 * openWithPhoto picks a photo, and openStruckOut also draws a black bar over it. The tests check
 * what is sent, that a failed or abandoned attempt sends nothing, and that working files go while
 * the sent one stays.
 */
import { cleanup, fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { decoyIsSaved } from "@/db/decoyData";
import { setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import { pickers } from "@/platform/pickers";
import { isPicking } from "@/platform/pickers/picking";
import { VIEW_ONCE_MAX_BYTES } from "@/socket/sendViewOnce";
import { removeLeftCopies } from "@/start/leftCopies";
import { showDecoy, showReal } from "@/store/lock/modeSwitch";
import { useMessages } from "@/store/messages";
import {
  allowMadeUpFingers,
  blackOf,
  blackParts,
  drag,
  isSettled,
  press,
  writePhoto,
} from "../../../test/editing";
import { microphone } from "../../../test/fakeMicrophone";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { takesTap } from "../../../test/takesTap";
import { removeLeftEdits } from "./editor/editingFolder";
import { ViewOnceSendScreen } from "./ViewOnceSendScreen";

beforeEach(allowMadeUpFingers);
// The faults need their own reset, as restoreAllMocks only knows of spies.
afterEach(() => {
  setFault("viewCapture", null);
  setFault("pictures", null);
  vi.restoreAllMocks();
});

async function open() {
  const onSent = vi.fn();
  // Filled in while the screen is being set up. The function bubbles reads it at each call, so it
  // gives the messages of that moment, or an empty list.
  let chatId = "";
  await renderScreen(async () => {
    const ben = await addPerson("Ben");
    chatId = ben.orvelId;
    return <ViewOnceSendScreen contact={ben} onBack={() => {}} onSent={onSent} />;
  });
  return { onSent, bubbles: () => useMessages.getState().byChat[chatId] ?? [] };
}

async function openWithPhoto() {
  const opened = await open();
  const uri = await writePhoto(800, 600);
  // Replaced before the button is pressed, so that no real file dialog opens.
  vi.spyOn(pickers, "pickPictures").mockResolvedValue([{ uri }]);
  await press("PHOTO ↗");
  return opened;
}

/** A white photo with a bar across it, in the editor. */
async function openStruckOut() {
  const opened = await openWithPhoto();
  await press("DRAW");
  fireEvent.click(await screen.findByRole("radio", { name: "black" }));
  // The surface appears only once drawing is on, and it has to lie still before a drag can aim at
  // points on it.
  await waitFor(() => screen.getByTestId("pen-surface"));
  await isSettled();
  // A level bar from x 60 to x 280. On a white photo, black is then a sign of what was drawn.
  await drag("pen-surface", [60, 300], [280, 300]);
  return opened;
}

test("the photo leaves as it was shown, but for the badge", async () => {
  const { onSent, bubbles } = await openStruckOut();
  await press("TEXT");
  await isSettled();
  // A drag that ends where it began is a tap, and that puts a text there.
  await drag("text-surface", [100, 400], [100, 400]);
  fireEvent.change(await screen.findByLabelText("ADD TEXT"), { target: { value: "here" } });
  await press("Add");
  await press("DONE");
  fireEvent.change(await screen.findByPlaceholderText("Add caption…"), {
    target: { value: "a|b" },
  });
  await press("SEND");
  await waitFor(() => expect(onSent).toHaveBeenCalledOnce());
  // The defaults let a missing message fail at the comparison below and not in the destructuring.
  const [{ body, mediaUri } = { body: "", mediaUri: "" }] = bubbles();
  // The caption follows the marker on its own line, and the bar typed in it arrives unchanged.
  expect(body).toBe("[viewonce]\na|b");
  const photo = new Blob([new Uint8Array(await files.readBytes(mediaUri ?? ""))]);
  const { width, rows } = await blackOf(photo);
  // The photo was 800 wide, so this also shows that a smaller one is enlarged.
  expect(width).toBe(1080);
  expect([200, 390].map((x) => blackParts(rows, x))).toEqual([3, 2]); // the badge is at the right
  expect(blackParts(rows, 72)).toBeGreaterThan(3); // the shadow of the text
  cleanup();
  const left = async () =>
    (await files.list(files.cacheDirectory)).filter((name) => /^(editing|picked)/.test(name));
  // The working files are removed after the unmount without anyone waiting for it, hence the
  // polling.
  await waitFor(async () => expect(await left()).toEqual([]));
});

test("when the drawing can't be put into the photo, nothing goes on", async () => {
  const { bubbles } = await openStruckOut();
  // Set only after the bar is drawn, so that it is the capture made by DONE that fails.
  setFault("viewCapture", "fail");
  await press("DONE");
  await screen.findByText("Could not process the image securely.");
  await press("OK");
  expect(screen.queryByRole("button", { name: "SEND" })).toBeNull();
  // The editor is still there with its single stroke, so the user can try again without drawing
  // anew.
  expect(document.querySelectorAll("[data-testid=stage] path[stroke='#000000']")).toHaveLength(1);
  expect(bubbles()).toEqual([]);
});

test("back asks before what was drawn goes", async () => {
  await openStruckOut();
  await press("Back");
  await screen.findByText("Are you sure want to cancel?");
  // While the question is open the editor hasn't been left: the page with the PHOTO button returns
  // only after Proceed.
  expect(screen.queryByRole("button", { name: "PHOTO ↗" })).toBeNull();
  await press("Proceed");
  await screen.findByRole("button", { name: "PHOTO ↗" });
});

test("what the decoy's user has sent is there after a restart, as on any phone", async () => {
  const { onSent, bubbles } = await openStruckOut();
  await showDecoy();
  await press("DONE");
  await press("SEND");
  await waitFor(() => expect(onSent).toHaveBeenCalledOnce());
  const [bubble] = bubbles();
  cleanup();
  // Waited for before the start-up clean-ups run, so that they meet what a restart would find on
  // disk.
  await decoyIsSaved();
  await Promise.all([removeLeftEdits(), removeLeftCopies(Promise.resolve())]); // as at each start
  expect(await files.info(bubble?.mediaUri ?? "")).toMatchObject({ exists: true });
  // The mode is shared by the whole page, so it is put back for the tests that follow.
  await showReal();
});

test("DONE works as soon as it can be pressed", async () => {
  await openWithPhoto();
  // There is no wait for things to settle before this press, because that would hide a button that
  // can be pressed too early.
  await press("DONE");
  await screen.findByRole("button", { name: "SEND" });
});

test("a double tap on DONE doesn't send the photo before it was looked at", async () => {
  await openStruckOut();
  await press("DONE");
  const send = await screen.findByRole("button", { name: "SEND" });
  // The button is already there but takes no tap yet, so the second half of a double tap falls on
  // nothing. A moment later it works.
  expect(takesTap(send)).toBe(false);
  await waitFor(() => expect(takesTap(send)).toBe(true));
});

test("a video that is too large is refused, and one that is left before it is ready", async () => {
  const uri = `${files.cacheDirectory}picked.mp4`;
  const pick = vi.spyOn(pickers, "pickVideo").mockResolvedValue({ uri });
  const { onSent, bubbles } = await open();
  // One byte over the limit is enough for a refusal.
  await files.writeBytes(uri, new Uint8Array(VIEW_ONCE_MAX_BYTES + 1));
  await press("VIDEO ↗");
  await screen.findByText("File too large");
  await press("OK");
  expect(bubbles()).toEqual([]);

  await files.writeBytes(uri, new Uint8Array(100));
  // Kept outside the promise so that the test decides when the picker answers, here only after the
  // screen has gone.
  let choose = () => {};
  pick.mockReturnValue(new Promise((resolve) => (choose = () => resolve({ uri }))));
  // The first pick has to be over, or the next press could still meet it. The call count below
  // then proves that the press reached the picker.
  await waitFor(() => expect(isPicking()).toBe(false));
  await press("VIDEO ↗");
  expect(pick).toHaveBeenCalledTimes(2);
  cleanup();
  choose();
  // The video that came too late is deleted, and no message is made of it.
  await waitFor(async () => expect((await files.info(uri)).exists).toBe(false));
  await isSettled();
  expect(bubbles()).toEqual([]);
  expect(onSent).not.toHaveBeenCalled();
});

test("a voice note ends when the app is left, and nothing of it stays but the item", async () => {
  const { onSent, bubbles } = await open();
  await press("AUDIO ↗");
  await userEvent.click(await screen.findByRole("button", { name: "Record voice note" }));
  // Waits until a second has been recorded, so that there is something to keep when the app is
  // left.
  await screen.findByText("00:01");
  vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  document.dispatchEvent(new Event("visibilitychange"));
  await screen.findByText("Ready · send or discard");
  // Hiding the page has to release the microphone as well as end the note.
  expect(microphone.isOn()).toBe(false);

  await press("Send");
  await waitFor(() => expect(onSent).toHaveBeenCalledOnce());
  cleanup();
  const copies = async () =>
    (await files.list(files.cacheDirectory)).filter((name) => name.endsWith(".m4a"));
  // Exactly one recording may remain, and the next check shows that it is the one the message
  // points to.
  await waitFor(async () => expect(await copies()).toHaveLength(1));
  expect(bubbles()[0]?.mediaUri).toContain((await copies())[0]);
});
