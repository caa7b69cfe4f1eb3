import { useRef } from "react";
import type { TextInputSelectionChangeEvent } from "react-native";
import { FIELDS_CHANGE_LATE } from "@/platform/lateFields";
import { changeText, NOTHING_LATE, readCursor, readField } from "./lateField";
import { useLatestState } from "./useLatestState";

/** For a `TextField`. */
export interface WritingField {
  value: string;
  onChange: (reported: string) => void;
  onSelectionChange: (event: TextInputSelectionChangeEvent) => void;
  onFocus: () => void;
}

export interface Writing {
  /** As it is drawn. */
  text: string;
  /** What is saved or sent: letters and taps that have waited come before a drawing. */
  current: () => string;
  /** False: it is still the `given` one, whatever that becomes. */
  isBegun: () => boolean;
  /** Puts another text in its place. */
  write: (next: string) => void;
  field: WritingField;
}

/**
 * A text that is being written:
 *
 *   const name = useWriting(group.name);
 *   <TextField t={t} {...name.field} onSubmit={() => save(name.current())} />
 *
 * It is the `given` one until something is written. `isTaken` is asked about each text that is typed.
 */
export function useWriting(given = "", isTaken?: (next: string) => boolean): Writing {
  const [written, setWritten, latest] = useLatestState<string | null>(null);
  const latestGiven = useRef(given);
  const late = useRef(NOTHING_LATE);
  const cursor = useRef(0);
  const isBegun = () => latest.current !== null;
  const current = () => latest.current ?? latestGiven.current;
  const noteChange = (next: string) => {
    if (!FIELDS_CHANGE_LATE) return;
    late.current = changeText(current(), next, cursor.current, late.current);
  };
  if (!isBegun()) noteChange(given);
  latestGiven.current = given;
  return {
    text: written ?? given,
    current,
    isBegun,
    write(next) {
      noteChange(next);
      setWritten(next);
    },
    field: {
      value: written ?? given,
      onChange(reported) {
        const [next, stillLate] = readField(reported, late.current);
        late.current = stillLate;
        if (isTaken?.(next) ?? true) setWritten(next);
      },
      onSelectionChange({ nativeEvent: { selection } }) {
        cursor.current = selection.end;
        late.current = readCursor(selection.end, current(), late.current);
      },
      /** Out of use, it was changed at once, and says nothing of its cursor. */
      onFocus() {
        late.current = NOTHING_LATE;
      },
    },
  };
}
