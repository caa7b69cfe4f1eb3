import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, vi } from "vitest";
import { files } from "@/platform/files";

/** For tests that edit pictures as a person does, and look at what comes out. */

/** White, with a red left third. */
export async function writePhoto(width: number, height: number): Promise<string> {
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
  pen.fillStyle = "white";
  pen.fillRect(0, 0, width, height);
  pen.fillStyle = "red";
  pen.fillRect(0, 0, width / 3, height);
  const blob = await canvas.convertToBlob({ type: "image/jpeg" });
  const uri = `${files.cacheDirectory}picked_${width}.jpg`;
  await files.writeBytes(uri, new Uint8Array(await blob.arrayBuffer()));
  return uri;
}

/** The browser wants to know which finger it is. */
export function allowMadeUpFingers(): void {
  vi.spyOn(Element.prototype, "setPointerCapture").mockReturnValue();
  vi.spyOn(Element.prototype, "releasePointerCapture").mockReturnValue();
}

/** Once it can be pressed. */
export async function press(name: string | RegExp): Promise<void> {
  const button = await screen.findByRole<HTMLButtonElement>("button", { name });
  await waitFor(() => expect(button.disabled).toBe(false));
  await act(async () => {}); // it hears of that a moment later than it shows it
  await act(async () => void fireEvent.click(button));
}

/** What has just changed has taken its place, and what follows from it has begun. */
export const isSettled = () => act(() => new Promise((resolve) => setTimeout(resolve, 150)));

/** Across a view, from one of its points to another. */
export async function drag(
  testId: string,
  from: [number, number],
  to: [number, number],
): Promise<void> {
  const { left, top } = screen.getByTestId(testId).getBoundingClientRect();
  const touched = document.elementFromPoint(left + from[0], top + from[1]); // what lies on top
  const touch = (type: string, [x, y]: [number, number]) =>
    act(async () => {
      const [clientX, clientY] = [left + x, top + y];
      const finger = { pointerId: 1, pointerType: "touch", clientX, clientY, buttons: 1 };
      touched?.dispatchEvent(new PointerEvent(type, { ...finger, bubbles: true }));
      await new Promise(requestAnimationFrame);
    });
  await touch("pointerdown", from);
  for (const part of [0.25, 0.5, 0.75, 1]) {
    await touch("pointermove", [
      from[0] + part * (to[0] - from[0]),
      from[1] + part * (to[1] - from[1]),
    ]);
  }
  await touch("pointerup", to);
}

/** Points of the screen. */
const GRID = 412;

/** Which points of a picture are black, when it is as wide as the screen, but for its right edge. */
export async function blackOf(source: Blob): Promise<{ width: number; rows: boolean[][] }> {
  const image = await createImageBitmap(source);
  const height = Math.round((GRID * image.height) / image.width);
  const canvas = new OffscreenCanvas(GRID, height);
  const pen = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
  pen.drawImage(image, 0, 0, GRID, height);
  const { data } = pen.getImageData(0, 0, GRID, height);
  const rows = Array.from({ length: height }, (_, y) =>
    Array.from({ length: GRID - 2 }, (_, x) => (data[4 * (y * GRID + x)] ?? 0) < 100),
  );
  return { width: image.width, rows };
}

/** How many times a column turns black from top to bottom: the two bands, and what is drawn. */
export const blackParts = (rows: boolean[][], x: number): number =>
  rows.filter((row, y) => row[x] && !rows[y - 1]?.[x]).length;
