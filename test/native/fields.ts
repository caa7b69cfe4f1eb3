import type { Node } from "./fabric";
import type { HandOver } from "./handOver";
import { holdsChildren } from "./hanging";

/**
 * Text fields and the keyboard, as `ReactEditText.kt` has them: a field keeps its own text, and takes
 * another one only from a script that has heard of all letters.
 */

interface Field {
  view: Node;
  /** The views that it hangs in. */
  place: string;
  isHidden: boolean;
  text: string;
  cursor: number;
  toldCursor: number;
  /** Of what was written. */
  eventCount: number;
  /** The text that React Native has drawn last. */
  drawn: unknown;
}

type Dispatch = (view: Node, event: string, payload: object) => void;
type Command = (view: Node, name: string, given?: readonly unknown[]) => void;

const NEW = { text: "", cursor: 0, toldCursor: 0, eventCount: 0, drawn: "" };

export function createFields(dispatch: Dispatch, handOver: HandOver) {
  let fields = new Map<number, Field>();
  let focused: Field | undefined;
  /** What the keyboard writes into. It stays open when a page is hidden, though the focus goes. */
  let written: Field | undefined;
  let isToldOpen = false;
  let tellKeyboard = (_isOpen: boolean): void => {};

  const tellLater = ({ view }: Field, event: string, payload: object = {}): void =>
    handOver.tellLater(() => dispatch(view, event, { target: view.tag, ...payload }));

  function openKeyboard(field?: Field): void {
    written = field;
    handOver.tellLater(() => {
      const isOpen = written !== undefined;
      if (isOpen !== isToldOpen) tellKeyboard(isOpen);
      isToldOpen = isOpen;
    });
  }
  function tellCursor(field: Field): void {
    const { cursor } = field;
    if (field !== focused || field.toldCursor === cursor) return;
    field.toldCursor = cursor;
    tellLater(field, "topSelectionChange", { selection: { start: cursor, end: cursor } });
  }
  function leave(field?: Field): void {
    if (!field || focused !== field) return;
    focused = undefined;
    tellLater(field, "topBlur");
    tellLater(field, "topEndEditing", { text: field.text });
  }
  function enter(field: Field): void {
    if (field.isHidden || field.view.props.editable === false) return;
    if (focused !== field) {
      leave(focused);
      focused = field;
      tellLater(field, "topFocus");
      tellCursor(field);
    }
    openKeyboard(field);
  }
  function replace(field: Field, text: string, eventCount: unknown): void {
    if (Number(eventCount) < field.eventCount) return;
    field.cursor = Math.max(0, text.length - (field.text.length - field.cursor));
    field.text = text;
    tellCursor(field);
  }

  function draw(view: Node, place: string, isHidden: boolean): Field {
    const field = fields.get(view.tag) ?? { ...NEW, view, place, isHidden };
    field.view = view;
    const { text = "", mostRecentEventCount = 0 } = view.props;
    if (text !== field.drawn && Number(mostRecentEventCount) >= field.eventCount) {
      field.drawn = text;
      replace(field, String(text ?? ""), mostRecentEventCount);
    }
    if (field.place !== place) {
      field.place = place;
      leave(field);
      if (written === field) openKeyboard();
    }
    field.isHidden = isHidden;
    if (isHidden) leave(field);
    return field;
  }

  /** What React Native has drawn. */
  function mount(roots: readonly Node[]): void {
    const drawn = new Map<number, Field>();
    const visit = (view: Node, place: string, isHiddenOutside: boolean): void => {
      const isHidden = isHiddenOutside || view.props.display === "none";
      if (view.viewName === "AndroidTextInput") drawn.set(view.tag, draw(view, place, isHidden));
      const inner = holdsChildren(view) ? `${place}/${view.tag}` : place;
      for (const child of view.children) visit(child, inner, isHidden);
    };
    for (const root of roots) visit(root, "", false);
    fields = drawn;
    if (focused && !fields.has(focused.view.tag)) focused = undefined;
    if (written && !fields.has(written.view.tag)) openKeyboard();
  }

  const command: Command = ({ tag }, name, given = []) => {
    const field = fields.get(tag);
    if (!field) return;
    if (name === "focus") enter(field);
    if (name === "blur") {
      leave(field);
      if (written === field) openKeyboard();
    }
    if (name === "setTextAndSelection") {
      const [eventCount, text] = given;
      if (typeof text === "string") replace(field, text, eventCount);
    }
  };

  function writtenOne(): Field {
    if (!written) throw new Error("the keyboard is closed");
    return written;
  }
  /** The keyboard puts it where the cursor is, in place of the letters from `start` on. */
  function put(letters: string, start: number): void {
    const field = writtenOne();
    const { view } = field;
    field.text = field.text.slice(0, start) + letters + field.text.slice(field.cursor);
    field.cursor = start + letters.length;
    field.eventCount += 2; // one is React Native's own
    const { text, cursor, eventCount } = field;
    const selection = { start: cursor, end: cursor };
    const payload = { text, eventCount, selection, target: view.tag };
    handOver.tell(() => dispatch(view, "topChange", payload));
    tellCursor(field);
  }
  /** On the keyboard, letter by letter. */
  function type(letters: string): void {
    writtenOne();
    for (const letter of letters) put(letter, writtenOne().cursor);
  }
  /** The keyboard has another word for the one before the cursor, and begins the next. */
  function correct(word: string): void {
    const { text, cursor } = writtenOne();
    put(`${word} `, text.slice(0, cursor).search(/\S*$/));
  }
  function moveCursor(to: number): void {
    const field = writtenOne();
    field.cursor = to;
    tellCursor(field);
  }
  /** The return key, whatever is written on it. */
  function pressReturn(): void {
    const field = writtenOne();
    const { submitBehavior } = field.view.props;
    const { text, view } = field;
    if (submitBehavior === "newline") type("\n");
    else handOver.tell(() => dispatch(view, "topSubmitEditing", { text, target: view.tag }));
    if (submitBehavior === "blurAndSubmit") command(view, "blur");
  }

  return {
    mount,
    command,
    type,
    moveCursor,
    correct,
    pressReturn,
    /** A finger on it. */
    touch({ tag }: Node): void {
      const field = fields.get(tag);
      if (field) enter(field);
    },
    /** What the keyboard writes into, unless it is closed. */
    keyboard: () => written && { field: nameOf(written.view), text: written.text },
    onKeyboard(tell: typeof tellKeyboard): void {
      tellKeyboard = tell;
    },
  };
}

const nameOf = ({ props }: Node): string =>
  String(props.accessibilityLabel ?? props.placeholder ?? "");
