/*
 * Runs the attachment sheet together with the trim page, on real files and real picture and video
 * work; the pickers and the sending are replaced. Helpers make the picked files, open the sheet
 * for a new contact, and press buttons by their names. The photo tests look at what waits for the
 * chat, the order, and failures. The video tests go on through trimming to the draft that is sent,
 * and several tests check what remains in the cache.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { PickerDeniedError, pickers } from "@/platform/pickers";
import type { PickedFile } from "@/platform/pickers/types";
import { pictures } from "@/platform/pictures";
import { beginningsAround, cutVideo, videoDurationS } from "@/platform/videoTrim";
import "@/shell/attachments";
import { sendMedia } from "@/socket/sendMedia";
import { useMessages } from "@/store/messages";
import type { Contact } from "@/types/contact";
import { addPerson, renderScreen } from "../../../test/renderScreen";
import { AttachSheetScreen } from "./AttachSheetScreen";
import { TrimHost } from "./trim/TrimPage";

vi.mock("@/socket/sendMedia", () => ({ sendMedia: vi.fn(async () => {}) }));
// A spy keeps the real functions and records their calls, so that films are truly cut unless a
// test replaces one call.
vi.mock("@/platform/videoTrim", { spy: true });

beforeEach(() => {
  vi.restoreAllMocks();
  // Tests count the calls and read the last one, so those of an earlier test must be gone.
  vi.mocked(sendMedia).mockClear();
});

/**
 * What lies in the folder of picked files. An empty list shows that the originals were removed.
 */
const inCache = () => files.list(`${files.cacheDirectory}picked`);

async function pickedFile(name: string, bytes: Uint8Array): Promise<PickedFile> {
  const uri = `${files.cacheDirectory}picked/${name}`;
  await files.writeBytes(uri, bytes);
  return { uri, name };
}

/**
 * Twice as wide as high, 800 by 400 unless told otherwise, so that a test can see whether the
 * proportions were kept.
 */
async function photo(name: string, width = 800): Promise<PickedFile> {
  const canvas = new OffscreenCanvas(width, width / 2);
  canvas.getContext("2d")?.fillRect(0, 0, 1, 1);
  const jpeg = await canvas.convertToBlob({ type: "image/jpeg" });
  return { ...(await pickedFile(name, new Uint8Array(await jpeg.arrayBuffer()))), width };
}

/**
 * The contact is made inside the callback, so its id can be read only after `renderScreen` has
 * finished. `TrimHost` stands beside the sheet because the trim page is drawn there.
 */
async function openSheet() {
  const onBack = vi.fn();
  const onMultipleImages = vi.fn();
  let ben: Contact | undefined;
  await renderScreen(async () => {
    ben = await addPerson("Ben");
    const sheet = { chatId: ben.orvelId, onBack, onPick: () => {}, onMultipleImages };
    return (
      <>
        <AttachSheetScreen {...sheet} />
        <TrimHost />
      </>
    );
  });
  return { chatId: ben?.orvelId ?? "", onBack, onMultipleImages };
}

const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

/** The next alert waits until this one is answered. */
async function dismiss(alert: string | RegExp): Promise<void> {
  await screen.findByText(alert);
  press("OK");
}

test("one photo waits for its chat, re-encoded and without the original", async () => {
  const { chatId, onBack } = await openSheet();
  vi.spyOn(pickers, "pickPictures").mockResolvedValue([await photo("a.jpg")]);
  press("Photo");
  await waitFor(() => expect(onBack).toHaveBeenCalledOnce());
  const uri = useMessages.getState().pendingMediaUri[chatId] ?? "";
  const jpeg = new Blob([new Uint8Array(await files.readBytes(uri))]);
  // 800 by 400 has become 1280 by 640: scaled by 1.6, with the same proportions.
  expect(await createImageBitmap(jpeg)).toMatchObject({ width: 1280, height: 640 });
  await waitFor(async () => expect(await inCache()).toEqual([]));
});

test("several photos keep their order, and are worked on two at a time", async () => {
  const { onMultipleImages } = await openSheet();
  const names = ["1.jpg", "2.jpg", "3.jpg", "4.jpg", "5.jpg"];
  vi.spyOn(pickers, "pickPictures").mockResolvedValue(
    await Promise.all(names.map((name) => photo(name))),
  );
  // Taken before the spy is set, or the replacement would call itself without end.
  const { edit } = pictures;
  let running = 0;
  let most = 0;
  vi.spyOn(pictures, "edit").mockImplementation(async (...args) => {
    // `running` goes up at each start and down at each end, failed or not; `most` keeps the
    // highest value. Five photos are enough to go past two if nothing held them back.
    most = Math.max(most, ++running);
    return edit(...args).finally(() => running--);
  });
  press("Photo");
  await waitFor(() => expect(onMultipleImages).toHaveBeenCalledOnce());
  expect(onMultipleImages.mock.lastCall?.[0].map(({ name }: PickedFile) => name)).toEqual(names);
  expect(most).toBe(2);
});

test("when one photo can't be re-encoded, none is passed on", async () => {
  const { onBack, onMultipleImages } = await openSheet();
  // A hundred zero bytes are no picture, so this one fails while the other is fine.
  const broken = await pickedFile("b.jpg", new Uint8Array(100));
  vi.spyOn(pickers, "pickPictures").mockResolvedValue([await photo("a.jpg"), broken]);
  press("Photo");
  await dismiss("Could not open gallery: Could not process image securely");
  // The calls of both callbacks in one list: empty means that neither was called.
  expect([onBack, onMultipleImages].flatMap(({ mock }) => mock.calls)).toEqual([]);
  await waitFor(async () => expect(await inCache()).toEqual([]));
});

test("a refused camera is told", async () => {
  await openSheet();
  vi.spyOn(pickers, "takePicture").mockRejectedValue(new PickerDeniedError());
  press("Camera");
  await dismiss(/^Access to camera is required/);
});

/** Of six seconds. */
async function openFilm(change = (_film: Uint8Array) => {}) {
  // `change` may alter the bytes before they are written as the picked file. The length shown at
  // the end tells that the trim page has read the film.
  const opened = await openSheet();
  const film = new Uint8Array(await (await fetch("/test/media/film.mp4")).arrayBuffer());
  change(film);
  vi.spyOn(pickers, "pickVideo").mockResolvedValue(await pickedFile("film.mp4", film));
  press("Video");
  await waitFor(() => expect(opened.onBack).toHaveBeenCalledOnce());
  await screen.findByText("00:06.014");
  return opened;
}

async function save(): Promise<void> {
  await act(async () => {}); // the button knows that it can be pressed
  press("Save");
  fireEvent.click(await screen.findByRole("button", { name: "Proceed" }));
}

test("a trimmed video is sent to the chat for which it was picked", async () => {
  const { chatId } = await openFilm();
  const handles = screen.getAllByRole("slider").map((handle) => handle.getBoundingClientRect());
  // For each handle, the distances to the left and right edge of the window; the smallest of them
  // must be over 30.
  const sides = handles.flatMap(({ left, right }) => [left, window.innerWidth - right]);
  expect(Math.min(...sides)).toBeGreaterThan(30); // from there a finger means "back" to Android
  // Only the first cut fails. The second `save` runs the real one, which also shows that the page
  // stays usable after a failure.
  vi.mocked(cutVideo).mockRejectedValueOnce(new Error("file_too_large"));
  await save();
  await dismiss("“Video” is too large. A file can be up to 50 MB.");
  await save(); // a shorter part
  await waitFor(() => expect(sendMedia).toHaveBeenCalledOnce());
  const sent = vi.mocked(sendMedia).mock.lastCall?.[0];
  expect(sent).toMatchObject({ chatId, draft: { type: "video" } });
  // Of all the files only the sent one is left, compared by the last part of its path.
  expect(await inCache()).toEqual([sent?.draft.mediaUri?.split("/").at(-1)]);
});

/** As in films that were sent or edited: there is one at the beginning, and one after four seconds. */
function leaveTwoWholePictures(film: Uint8Array): void {
  // `stss` lists the film's whole pictures: the name, four bytes of version and flags, the count,
  // then numbers of four bytes each. Latin-1 makes one character of each byte, so the index is a
  // byte offset. `list` is the count, `list + 4` the first number and `list + 20` the fifth. The
  // fifth is written over the second and the count becomes 2, while the file keeps its size.
  const list = new TextDecoder("latin1").decode(film).indexOf("stss") + 8;
  const view = new DataView(film.buffer);
  const fifth = view.getUint32(list + 20);
  view.setUint32(list, 2);
  view.setUint32(list + 8, fifth);
}

test("a start that a finger has left goes to where the film will begin, and steps stay", async () => {
  await openFilm(leaveTwoWholePictures);
  const start = screen.getByRole("slider", { name: "Start" });
  const startS = () => Number(start.getAttribute("aria-valuenow"));
  const dragTo = (seconds: number) => {
    const range = screen.getByTestId("trim-range");
    const { left, right } = start.getBoundingClientRect();
    const from = (left + right) / 2;
    // Turns seconds into pixels: the share of the 6.014 s times the bar's width without its two
    // handles. From 0 to 2.5 s that is about 0.42 of it.
    const to = from + ((seconds - startS()) / 6.014) * (range.clientWidth - 2 * (right - left));
    fireEvent.mouseDown(range, { button: 0, buttons: 1, clientX: from });
    fireEvent.mouseMove(range, { buttons: 1, clientX: to });
    fireEvent.mouseUp(range, { clientX: to });
  };
  // The key takes a second off the 2.5, so 1.5 is expected if the drag was felt.
  const dragAndStep = () => {
    dragTo(2.5); // felt once the bar has its place
    fireEvent.keyDown(start, { key: "ArrowLeft" }); // before the film was looked through
    return startS();
  };
  // `waitFor` looks again at each change of the page, and would never end: each drag makes one.
  await expect.poll(dragAndStep).toBeCloseTo(1.5, 1);
  // Waits for every look through the film that the drags began. An answer that comes after the
  // step must not move the start any more.
  await Promise.all(vi.mocked(beginningsAround).mock.results.map(({ value }) => value));
  await act(async () => {}); // an answer would be drawn
  expect(startS()).toBeCloseTo(1.5, 1);

  dragTo(2.5);
  // No step follows this time. The film has whole pictures at 0 and 4 s only, and the start goes
  // on to 4.
  await waitFor(() => expect(startS()).toBe(4));
  await save();
  await waitFor(() => expect(sendMedia).toHaveBeenCalledOnce());
  const sent = vi.mocked(sendMedia).mock.lastCall?.[0].draft.mediaUri ?? "";
  // From 4 to 6.014 s about 2 s are left, which shows that the cut began where the handle stood.
  expect(await videoDurationS(sent)).toBeCloseTo(2, 1);
});
