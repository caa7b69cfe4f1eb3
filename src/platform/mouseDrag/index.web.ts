/*
 * Swallows the click that ends a mouse drag, by its distance from the last press.
 */
import type { EndDragsWithoutClick } from "./types";

/** As far as a finger may move and still tap. */
const TAP_SLOP_PX = 10;

let start = { x: 0, y: 0 };

function begin({ clientX, clientY }: PointerEvent): void {
  start = { x: clientX, y: clientY };
}

function end(event: MouseEvent): void {
  const isKey = event.detail === 0;
  const movedPx = Math.hypot(event.clientX - start.x, event.clientY - start.y);
  // From (0, 0) to (6, 8) is 10 px, still a click.
  if (isKey || movedPx <= TAP_SLOP_PX) return;
  event.stopPropagation();
  event.preventDefault();
}

export const endDragsWithoutClick: EndDragsWithoutClick = () => {
  // Capturing on the window, it runs before the page's own handlers.
  window.addEventListener("pointerdown", begin, true);
  window.addEventListener("click", end, true);
};
