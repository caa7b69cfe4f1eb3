/*
 * Crops a generated picture of 400 by 300 and looks at the file that results, at what a failure
 * leaves behind, and at how the picture moves under two fingers. It needs a browser that really
 * lays out and decodes, since it reads positions and bitmaps back.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import { samplePicture } from "@/screens/gallery/samplePicture";
import { VAULT_DARK } from "@/theme";
import { AvatarCropModal } from "./AvatarCropModal";
import { themedAlert } from "./themedAlert";

// Vitest lifts this above the imports, so the modal gets the mock too and its alerts can be
// counted.
vi.mock("./themedAlert", () => ({ themedAlert: vi.fn() }));

afterEach(() => {
  // Restoring the mocks doesn't undo this setting, and later crops would fail as well.
  setFault("pictures", null);
  vi.restoreAllMocks();
});

function show() {
  const onConfirm = vi.fn();
  const picture = { imageUri: samplePicture(400, 300), imageWidth: 400, imageHeight: 300 };
  const callbacks = { onConfirm, onCancel: () => {} };
  render(<AvatarCropModal t={VAULT_DARK} visible {...picture} {...callbacks} />);
  return onConfirm;
}

function crop() {
  const onConfirm = show();
  fireEvent.click(screen.getByRole("button", { name: "Confirm" }));
  return onConfirm;
}

test("the chosen square becomes a small picture file", async () => {
  const onConfirm = crop();
  const file = `${files.documentDirectory}avatars/self.jpg`;
  await waitFor(() => expect(onConfirm).toHaveBeenCalledExactlyOnceWith(file));
  const jpeg = new Blob([new Uint8Array(await files.readBytes(file))]);
  // The crop is square and only its width is set, so the height has to follow to 256.
  expect(await createImageBitmap(jpeg)).toMatchObject({ width: 256, height: 256 });
});

test("a failed crop is told, and never hands over the original", async () => {
  setFault("pictures", "fail");
  const onConfirm = crop();
  await waitFor(() => expect(themedAlert).toHaveBeenCalledOnce());
  expect(onConfirm).not.toHaveBeenCalled();
  expect(screen.getByRole("button", { name: "Confirm" })).toBeTruthy();
});

/** The picture under the window, and where it lies. */
function placeOfPicture() {
  const picture = document.querySelector("img")?.parentElement as HTMLElement;
  // The matrix holds the shift in `m41` and `m42` and the scale in `a`.
  const { m41: x, m42: y, a: zoom } = new DOMMatrix(getComputedStyle(picture).transform);
  return { picture, x, y, zoom };
}

test("a second finger, put down and lifted again, doesn't make the picture jump", async () => {
  vi.spyOn(Element.prototype, "setPointerCapture").mockReturnValue(); // no real finger is there
  vi.spyOn(Element.prototype, "releasePointerCapture").mockReturnValue();
  show();
  const { picture } = await waitFor(placeOfPicture);
  // Measured once, before anything moves: all touches are counted from this fixed corner, not from
  // the moving picture.
  const { left, top } = picture.getBoundingClientRect();
  const touch = async (type: string, pointerId: number, x: number, y: number) => {
    const before = placeOfPicture();
    const [clientX, clientY] = [left + x, top + y];
    const finger = { pointerId, pointerType: "touch", clientX, clientY, buttons: 1 };
    picture.dispatchEvent(new PointerEvent(type, { ...finger, bubbles: true }));
    // Lets the gesture reach the page's styles before the place is read again.
    await act(() => new Promise((resolve) => setTimeout(resolve, 20)));
    const now = placeOfPicture();
    return { now, moved: Math.hypot(now.x - before.x, now.y - before.y) };
  };

  await touch("pointerdown", 1, 100, 100);
  for (let x = 110; x <= 160; x += 10) await touch("pointermove", 1, x, 100);
  const moves: number[] = [];
  // The middle between the fingers, (160, 130), lies 30 away from the first one. A picture that
  // followed it at once would jump by that much.
  moves.push((await touch("pointerdown", 2, 160, 160)).moved);
  for (let y = 170; y <= 260; y += 10) {
    moves.push((await touch("pointermove", 2, 160, y)).moved);
  }
  // Proves that the pinch was recognised: the fingers went from 60 to 160 apart. Without zoom, the
  // small moves would show nothing.
  expect(placeOfPicture().zoom).toBeGreaterThan(1.1);
  moves.push((await touch("pointerup", 2, 160, 260)).moved);
  moves.push((await touch("pointermove", 1, 170, 100)).moved);
  // A finger moves by 10 at a time, so the picture may not move further in one step.
  expect(Math.max(...moves)).toBeLessThanOrEqual(10);
  await touch("pointerup", 1, 170, 100);
});
