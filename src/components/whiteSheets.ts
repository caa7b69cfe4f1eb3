/*
 * Has pictures drawn through a shared store: `drawOnSheet` adds a sheet, waits for its `onEnd` or
 * the time limit, and takes it away again in either case.
 */
import { create } from "zustand";
import type { Transparent } from "@/platform/pictures/onWhite";
import { withTimeLimit } from "@/platform/time/timeLimit";

const LIMIT_MS = 10_000;

export interface WhiteSheet extends Transparent {
  onEnd: (drawing: Promise<void>) => void;
}

/** What `WhiteGround` is to draw. */
export const useWhiteSheets = create<{ sheets: readonly WhiteSheet[] }>()(() => ({ sheets: [] }));

const change = (next: (sheets: readonly WhiteSheet[]) => readonly WhiteSheet[]): void =>
  useWhiteSheets.setState(({ sheets }) => ({ sheets: next(sheets) }));

/** Fails where no screen is there to draw it. */
export async function drawOnSheet(picture: Transparent): Promise<void> {
  let added: WhiteSheet | undefined;
  const drawing = () =>
    new Promise<void>((resolve) => {
      // Resolved with the `drawing` promise, this one follows it, so a drawing that fails makes
      // the wait fail too.
      const sheet = { ...picture, onEnd: resolve };
      added = sheet;
      change((sheets) => [...sheets, sheet]);
    });
  try {
    await withTimeLimit(LIMIT_MS, "the picture wasn't drawn", drawing);
  } finally {
    // Compared by identity: two calls with the same picture each remove their own sheet.
    change((sheets) => sheets.filter((one) => one !== added));
  }
}
