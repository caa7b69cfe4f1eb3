import { hook } from "@/runtime/hook";
import type { Picture } from "./types";

export interface Transparent extends Pick<Picture, "uri" | "width" | "height"> {
  /** JPEG quality, 0 to 1. */
  quality: number;
  /** The "file://" address to write. */
  to: string;
}

/**
 * Android's picture editor turns what is transparent black, and has no other ground. So the interface
 * draws such a picture on white, where nobody sees it, and captures that.
 */
export const drawOnWhite = hook<(picture: Transparent) => Promise<void>>(async () => {
  throw new Error("there is no screen to draw on");
});
