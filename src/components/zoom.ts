/** Where an enlarged picture may lie, counted from the middle of its page. Run beside the gestures. */

export interface Size {
  width: number;
  height: number;
}

/** How far it can be moved to each side until its edge is reached. */
export function roomFor(picture: Size, page: Size, zoom: number): Size {
  "worklet";
  const fit = Math.min(page.width / picture.width, page.height / picture.height) * zoom;
  return {
    width: Math.max(0, (picture.width * fit - page.width) / 2),
    height: Math.max(0, (picture.height * fit - page.height) / 2),
  };
}

export function within(place: number, room: number): number {
  "worklet";
  return Math.min(room, Math.max(-room, place));
}

/** What lies under the fingers stays there. */
export function placeAround(finger: number, before: number, growth: number): number {
  "worklet";
  return finger - (finger - before) * growth;
}
