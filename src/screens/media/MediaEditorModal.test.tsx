/*
 * Drives the editor in a real browser and compares the picture it sends with what was on the
 * screen. `openEditor` makes a photo and waits for it, `strikeOut` draws a black bar, `seenStage`
 * photographs the stage, and `sent` reads the file handed to `onSend`. Both pictures become rows
 * of black and other points, so they can be laid over each other. Faults in "viewCapture" and
 * "pictures" make a step fail, wait or be observed. After a step that changes the picture, a test
 * has to wait before it touches the stage again.
 */
import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { type Detour, setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import { useTheme } from "@/theme";
import {
  allowMadeUpFingers,
  blackOf,
  blackParts,
  drag,
  isSettled,
  press,
  writePhoto,
} from "../../../test/editing";
import { renderScreen } from "../../../test/renderScreen";
import { takesTap } from "../../../test/takesTap";
import { type EditedImage, MediaEditorModal } from "./MediaEditorModal";

beforeEach(allowMadeUpFingers);
afterEach(() => {
  setFault("viewCapture", null);
  setFault("pictures", null);
  vi.restoreAllMocks();
});

interface Callbacks {
  onSend: (image: EditedImage) => void;
  onCancel: () => void;
}

/**
 * Plays the parent that owns `visible`. Cancelling really hides the editor before it is reported,
 * so the tests also cover work that ends after the editor has closed.
 */
function Editor({ imageUri, onSend, onCancel }: Callbacks & { imageUri: string }) {
  const { t } = useTheme();
  const [visible, setVisible] = useState(true);
  const cancel = () => {
    setVisible(false);
    onCancel();
  };
  const props = { t, visible, imageUri, onSend, onCancel: cancel };
  return <MediaEditorModal {...props} allowViewOnce />;
}

async function openEditor() {
  const callbacks = { onSend: vi.fn<Callbacks["onSend"]>(), onCancel: vi.fn() };
  await renderScreen(async () => <Editor imageUri={await writePhoto(800, 600)} {...callbacks} />);
  await isReady();
  return callbacks;
}

/**
 * No spinner alone isn't enough, as there may be none before the picture has been drawn, so an
 * image is asked for too.
 */
const isReady = () =>
  waitFor(() => {
    expect(screen.queryAllByRole("progressbar")).toEqual([]);
    expect(document.querySelector("img")).toBeTruthy();
  });

/**
 * In the browser, Escape stands for the back key.
 */
const goBack = () => fireEvent.keyUp(document, { key: "Escape" });

/**
 * Leaves the drawing tool open. A test that needs it closed presses "Draw" again.
 */
async function strikeOut(from: [number, number], to: [number, number]): Promise<void> {
  await press("Draw");
  fireEvent.click(screen.getByRole("radio", { name: "black" }));
  await isSettled();
  await drag("pen-surface", from, to);
}

/**
 * A screenshot by the browser, not the editor's own capture. It shows what the user sees even if
 * the capture should differ.
 */
async function seenStage(): Promise<boolean[][]> {
  const element = screen.getByTestId("stage");
  const picture = await page.screenshot({ element, save: false });
  return (await blackOf(await (await fetch(`data:image/png;base64,${picture}`)).blob())).rows;
}

/**
 * Waits for the one call and reads the points from the file itself, so the file has to exist and
 * hold a readable picture by the time `onSend` is called.
 */
async function sent({ onSend }: { onSend: { mock: { calls: [EditedImage][] } } }) {
  await waitFor(() => expect(onSend.mock.calls).toHaveLength(1));
  const image = onSend.mock.calls[0]?.[0] as EditedImage;
  const picture = await blackOf(new Blob([new Uint8Array(await files.readBytes(image.uri))]));
  return { ...image, ...picture };
}

/** Points. What the browser shows here is scaled, and its edges are rounded. */
const TOLERANCE = 3;

/** How many black points of the one lie nowhere near a black one of the other. */
const uncovered = (seen: boolean[][], sent: boolean[][]): number =>
  seen.flatMap((row, y) =>
    row.filter(
      (isBlack, x) =>
        isBlack &&
        !sent.slice(Math.max(0, y - TOLERANCE), y + TOLERANCE + 1).some((near) => near[x]),
    ),
  ).length;

/** How far down the picture the bar lies: 0 is its upper edge, and 1 the lower one. */
function placeOfBar(rows: boolean[][]): number {
  // Taken from one column, 200 points from the left. The picture has black around it, so the first
  // and last points that aren't black mark its edges, and the first black one after the upper edge
  // is the bar. With edges at 10 and 210 and the bar at 110, the result is 100 / 200 = 0.5. A
  // share of the height can be compared even if the picture moves or changes size.
  const column = rows.map((row) => row[200]);
  const [top, bottom] = [column.indexOf(false), column.lastIndexOf(false)];
  return (column.indexOf(true, top) - top) / (bottom - top);
}

test("what is struck out stays black where the user saw it, whatever moves meanwhile", async () => {
  const editor = await openEditor();
  await press("Rotate");
  await isReady();
  await press("Crop");
  await isSettled();
  // Pulls the lower right corner inwards, 102 to the left and 202 up, so the crop changes the
  // shape of the picture.
  await drag("crop-bottomRight", [22, 22], [-80, -180]);
  await press("Apply");
  await isReady();
  await strikeOut([60, 300], [320, 300]);
  // Measured while the row of colours is open, and again once it has closed, as each takes a
  // different amount of room from the stage.
  const places = [placeOfBar(await seenStage())];
  await press("Draw"); // the row of colours closes
  await isSettled();
  places.push(placeOfBar(await seenStage()));
  const caption = screen.getByPlaceholderText("Add a caption…");
  // Three lines make the field grow and take room from the stage once more. The blanks at both
  // ends should be gone from the caption that is sent.
  fireEvent.change(caption, { target: { value: " one\ntwo\nthree " } });
  await isSettled();

  const seen = await seenStage();
  await press("Send message");
  const picture = await sent(editor);
  expect(picture).toMatchObject({ width: 1080, caption: "one\ntwo\nthree", isViewOnce: false });
  // Rows are compared by their number, so the two pictures have to be about equally high for the
  // checks below to mean anything.
  expect(Math.abs(picture.rows.length - seen.length)).toBeLessThanOrEqual(2);
  // Three black parts down the column: the space above the picture, the bar, and the space below.
  // Without the bar there would be two.
  expect(blackParts(picture.rows, 200)).toBe(3);
  for (const place of places) {
    expect(Math.abs(place - placeOfBar(picture.rows))).toBeLessThan(0.015);
  }
  // Checked both ways. The first finds black that the user saw and that is missing from the file,
  // the second black in the file that the user never saw. A few points are allowed for rounded
  // edges.
  expect(uncovered(seen, picture.rows)).toBeLessThan(20);
  expect(uncovered(picture.rows, seen)).toBeLessThan(20);
});

test("a mirrored picture stays covered, and no empty text is sent with it", async () => {
  const editor = await openEditor();
  await strikeOut([30, 370], [130, 370]);
  await press("Mirror");
  await isReady();
  await press("Add text");
  const written = () => screen.queryAllByLabelText("text").length;
  expect(written()).toBe(1);
  const seen: number[] = [];
  // Looks at the screen in the very moment of the capture, then lets it go ahead. An empty text
  // field that is still open would end up in the picture, so none may be left by then.
  const look: Detour = async (capture) => {
    seen.push(written());
    return capture();
  };
  setFault("viewCapture", look);
  await press("Send message");
  const { rows } = await sent(editor);
  expect(seen).toEqual([0]);
  // The bar was drawn from 30 to 130, on the left. After mirroring it is found at 330, where there
  // are three black parts, and no longer at 80, which has just the two of the surroundings.
  expect([80, 200, 330].map((x) => blackParts(rows, x))).toEqual([2, 2, 3]);
});

test("a text can be moved once it is written", async () => {
  await openEditor();
  await press("Add text");
  fireEvent.change(screen.getByLabelText("text"), { target: { value: "here" } });
  fireEvent.click(screen.getByTestId("beside-text"));
  expect(screen.queryByLabelText("text")).toBeNull();
  // A point 10 inside the text's upper left corner, counted from the corner of the stage as `drag`
  // expects, so the finger lands on the text.
  const place = () => {
    const { left, top } = screen.getByText("here").getBoundingClientRect();
    const stage = screen.getByTestId("stage").getBoundingClientRect();
    return [left - stage.left + 10, top - stage.top + 10] as [number, number];
  };
  await isSettled(); // the text hears fingers
  const [x, y] = place();
  await drag("stage", [x, y], [x + 50, y - 90]);
  const [movedX, movedY] = place();
  // Asks for less than the 50 and 90 that the finger travels, since part of the way may pass
  // before the drag is recognised.
  expect([movedX > x + 20, movedY < y - 40]).toEqual([true, true]);
});

test("back ends a crop, and asks before the photo goes; no finger on the photo can mean it", async () => {
  const { onCancel } = await openEditor();
  await press("Rotate");
  await isReady();
  await press("Crop");
  const { left, right } = screen.getByTestId("crop-box").getBoundingClientRect();
  // A swipe from the side of the screen can mean back on a phone. The crop box therefore has to
  // keep more than 30 from either side, or pulling at its edge could be taken for one.
  expect(Math.min(left, window.innerWidth - right)).toBeGreaterThan(30);
  // Repeats the key until the box is gone and then stops, so that no further press reaches the
  // editor and brings up the question too early.
  await waitFor(() => {
    goBack(); // heard once the window has come in
    expect(screen.queryByTestId("crop-box")).toBeNull();
  });
  goBack();
  await screen.findByText("Are you sure want to cancel?");
  // The question alone must not cancel; that takes "Proceed".
  expect(onCancel).not.toHaveBeenCalled();
  await press("Proceed");
  await waitFor(() => expect(onCancel).toHaveBeenCalledOnce());
});

test.each(["viewCapture", "pictures"])(
  "when %s fails nothing is sent, and all stays",
  async (service) => {
    const { onSend } = await openEditor();
    await strikeOut([60, 370], [320, 370]);
    setFault(service, "fail");
    await press("Send message");
    await screen.findByText("Could not process image securely");
    await press("OK");
    expect(onSend).not.toHaveBeenCalled();
    // With the fault gone, the same picture is sent without being drawn on again. The three black
    // parts show that the bar outlived the failure.
    setFault(service, null);
    await press("Send message");
    expect(blackParts((await sent({ onSend })).rows, 200)).toBe(3);
  },
);

test("a double tap that crops a picture doesn't send it", async () => {
  await openEditor();
  await press("Crop");
  await press("Apply");
  const send = await screen.findByRole("button", { name: "Send message" });
  // Right after "Apply" the button is there but takes no tap, so the second half of a double tap
  // has no effect. A moment later it does.
  expect(takesTap(send)).toBe(false);
  await waitFor(() => expect(takesTap(send)).toBe(true));
});

/** Presses "Send", and lets nothing leave until `end`. */
async function beginSending() {
  let goOn = () => {};
  const gate = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  let work: Promise<unknown> | undefined;
  // The real edit starts only when the gate opens. Its promise is kept in `work`, both to show
  // that the sending has got this far and to let `end` wait for it.
  const late: Detour = (edit) => {
    const edited = gate.then(edit);
    work = edited;
    return edited;
  };
  setFault("pictures.edit", late);
  await press("Send message");
  await waitFor(() => expect(work).toBeDefined());
  // The edit under way already holds the gate, so the fault can go. A later sending in the same
  // test then runs without delay.
  setFault("pictures.edit", null);
  return {
    // Opens the gate, waits for the edit, and then until no file whose name starts with "edit" is
    // left in the cache. What a test checks afterwards is therefore checked after the late work
    // has been cleared away, not before it.
    async end() {
      goOn();
      await work;
      const left = async () =>
        (await files.list(files.cacheDirectory)).filter((name) => /^edit/.test(name));
      await waitFor(async () => expect(await left()).toEqual([]));
    },
  };
}

test("what was closed while it was being sent isn't sent, and leaves no file", async () => {
  const { onSend, onCancel } = await openEditor();
  const sending = await beginSending();
  // Closes the editor while the edit is still held back, so its result arrives when nobody is
  // there to take it.
  await press("Close");
  await sending.end();
  expect(onCancel).toHaveBeenCalledOnce();
  expect(onSend).not.toHaveBeenCalled();
});

test("back stops the sending before it asks, and the photo can still be sent", async () => {
  const { onSend } = await openEditor();
  const caption = screen.getByPlaceholderText("Add a caption…");
  fireEvent.change(caption, { target: { value: "The lake" } });
  const sending = await beginSending();
  const question = await waitFor(() => {
    act(() => void goBack()); // heard once the window has come in
    return screen.getByRole("alert");
  });
  await sending.end();
  // The question is still unanswered here: pressing back is enough to stop the sending.
  expect(onSend).not.toHaveBeenCalled();

  // Looked up within the alert, since the editor has a "Close" button of its own that would
  // cancel.
  fireEvent.click(within(question).getByRole("button", { name: "Close" }));
  await press("Send message");
  // The caption typed before the first attempt is still there for the second.
  expect(await sent({ onSend })).toMatchObject({ caption: "The lake" });
});
