import type { RefObject } from "react";
import { Keyboard, type ViewInstance } from "react-native";
import { pause } from "@/platform/time/pause";
import { viewCapture } from "@/platform/viewCapture";

/** The keyboard leaves within that time, and the bars above it have found their place. */
const KEYBOARD_LEAVES_MS = 400;

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/**
 * Writes what is on a stage. To be called when nothing on it is being written any more: a cursor
 * would be part of the picture.
 */
export async function captureStage(
  view: RefObject<ViewInstance | null>,
  options: { quality: number; to: string },
): Promise<void> {
  if (Keyboard.isVisible()) {
    Keyboard.dismiss();
    await pause(KEYBOARD_LEAVES_MS);
  }
  await nextFrame(); // what has just changed is drawn in the first, and seen in the second
  await nextFrame();
  if (!view.current) throw new Error("the picture is no longer on screen");
  await viewCapture.capture(view.current, options);
}
