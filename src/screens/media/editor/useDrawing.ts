/*
 * Holds the editing state of what lies on a picture: the strokes, the texts, the mode and which
 * text is being edited. Positions and sizes are in units of the picture, so a change of the
 * stage's size leaves them valid.
 */
import { useCallback, useRef, useState } from "react";
import { PICTURE_UNITS, type Place, toUnits } from "./place";
import { mirrorStroke, type PenStroke } from "./strokes";
import type { TextOverlay } from "./TextLabel";

export type EditorMode = "view" | "draw" | "text";

const TEXT_COLOUR = "#ffffff";
const TEXT_SIZE = 28;
const TEXT_MARGIN = 40;

/** What the user puts on a picture: strokes of the pen, and texts. */
export function useDrawing() {
  const [mode, setMode] = useState<EditorMode>("view");
  const [strokes, setStrokes] = useState<readonly PenStroke[]>([]);
  const [texts, setTexts] = useState<readonly TextOverlay[]>([]);
  const [editedId, setEditedId] = useState<string | null>(null);
  // Measured text widths by id, in a ref because they are needed only when mirroring and needn't
  // cause a render.
  const widths = useRef(new Map<string, number>());

  // Sizes are divided by `scale` so that a new text looks equally large on any stage: at scale
  // 0.5, 28 points are stored as 56 units.
  const addText = ({ stage, scale, ...place }: Place) => {
    const id = String(Date.now());
    const middle = { x: stage.width / 2 - 60, y: stage.height / 2 - 16 };
    const maxWidth = (stage.width - TEXT_MARGIN) / scale;
    const look = { color: TEXT_COLOUR, size: TEXT_SIZE / scale, maxWidth };
    const at = toUnits({ ...place, stage, scale }, middle);
    setTexts((all) => [...all, { id, text: "", ...at, ...look }]);
    setEditedId(id);
    setMode("text");
  };
  // Null ends the editing but leaves the mode as it is.
  const editText = (id: string | null) => {
    setEditedId(id);
    if (id) setMode("text");
  };
  const changeText = (id: string, change: Partial<TextOverlay>) =>
    setTexts((all) => all.map((one) => (one.id === id ? { ...one, ...change } : one)));

  return {
    mode,
    // Switching the mode also ends the editing of a text.
    setMode: (next: EditorMode) => {
      setMode(next);
      setEditedId(null);
    },
    strokes,
    addStroke: useCallback((stroke: PenStroke) => setStrokes((all) => [...all, stroke]), []),
    // Takes back the newest stroke; texts aren't touched.
    undo: () => setStrokes((all) => all.slice(0, -1)),
    texts,
    editedId,
    addText,
    editText,
    changeText,
    measureText: (id: string, width: number) => void widths.current.set(id, width),
    isEmpty: strokes.length === 0 && texts.every(({ text }) => text.trim() === ""),
    clear: () => {
      setStrokes([]);
      setTexts([]);
      setEditedId(null);
    },
    /** Everything goes on covering what it covers. */
    mirror: () => {
      // A text is mirrored in position only, so its width counts: at x 100 and 80 wide it moves to
      // 400 - 100 - 80 = 220. An unmeasured one counts as 0 wide.
      setStrokes((all) => all.map(mirrorStroke));
      setTexts((all) =>
        all.map((one) => ({
          ...one,
          x: PICTURE_UNITS - one.x - (widths.current.get(one.id) ?? 0),
        })),
      );
    },
  };
}
