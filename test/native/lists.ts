import type { Node } from "./fabric";

/**
 * Chats as Android scrolls them, for tests that put `withLists` around the faked renderer. Their lists lie
 * upside down and keep their place: see `ReactScrollView.kt` and `MaintainVisibleScrollPositionHelper.kt`.
 * Each fills the screen, and a row is as high as its text is long.
 */

const FRAME_MS = 16;
const GLIDE_FRAMES = 16;
/** On a busy phone the script hears so late of what it shows, and may have drawn something else meanwhile. */
const LATE_MS = 50;

interface Row {
  view: Node;
  text: string;
  top: number;
  height: number;
}
interface List {
  view: Node;
  rows: readonly Row[];
  /** How far it is from its end, which is the top. */
  offset: number;
  glide: { to: number; frames: number } | null;
}
type Fabric = typeof import("./fabric");
type Dispatch = (instance: object, event: string, payload: object) => void;

let screen = { width: 0, height: 0, scale: 1 };
let dispatch: Dispatch = () => {};
/** What React wants to see, and since when the phone hasn't drawn it. */
const wanted = new Map<number, readonly Node[]>();
let wantedSince = Number.POSITIVE_INFINITY;
const commands: (() => void)[] = [];
/** As they are drawn. */
let lists = new Map<number, List>();

const textIn = ({ props, children }: Node): string =>
  [props.text, ...children.map(textIn)].filter((text) => typeof text === "string").join("");

function rowsOf(list: Node): Row[] {
  let end = 0;
  return (list.children[0]?.children ?? []).map((view) => {
    const text = textIn(view);
    // Only the room for rows that aren't drawn comes with a height. It can be below 0.
    const height = Math.max(0, Number(view.props.height ?? 40 + text.length));
    end += height;
    return { view, text, top: end - height, height };
  });
}
const heightOf = (rows: readonly Row[]): number => rows.reduce((sum, row) => sum + row.height, 0);

const listsIn = (views: readonly Node[]): Node[] =>
  views
    .filter(({ props }) => props.display !== "none")
    .flatMap((one) => (one.props.maintainVisibleContentPosition ? one : listsIn(one.children)));
const wantedLists = (): Node[] => listsIn([...wanted.values()].flat());

function tellScroll({ view, rows, offset }: List, event = "topScroll"): void {
  const contentSize = { width: screen.width, height: heightOf(rows) };
  const layoutMeasurement = { width: screen.width, height: screen.height };
  const place = { contentOffset: { x: 0, y: offset }, contentSize, layoutMeasurement };
  setTimeout(() => dispatch(view.instance, event, place), LATE_MS);
}

/** Of the views in a list, by React's own. The script is told the last one, however many there were. */
const sizes = new WeakMap<object, { y: number; height: number; isTold: boolean }>();
function tellSize({ instance, props }: Node, y: number, height: number): void {
  const last = sizes.get(instance);
  if (last?.y === y && last.height === height) return;
  sizes.set(instance, { y, height, isTold: false });
  if (last?.isTold === false) return;
  setTimeout(() => {
    const size = sizes.get(instance) ?? { y, height };
    sizes.set(instance, { ...size, isTold: true });
    const layout = { x: 0, width: screen.width, y: size.y, height: size.height };
    if (props.onLayout) dispatch(instance, "topLayout", { layout });
  }, LATE_MS);
}
function tellSizes(list: Node): void {
  const rows = rowsOf(list);
  for (const { view, top, height } of rows) tellSize(view, top, height);
  for (const content of list.children) tellSize(content, 0, heightOf(rows));
}

function scrollTo(list: List, to: number): void {
  const offset = Math.max(0, Math.min(to, heightOf(list.rows) - screen.height));
  if (offset === list.offset) return;
  list.offset = offset;
  tellScroll(list);
}

/** The first row in view stays where it is. Near the end, the list then goes to what has come. */
function draw(view: Node): List {
  const rows = rowsOf(view);
  const list = lists.get(view.tag) ?? { view, rows, offset: 0, glide: null };
  const { offset } = list;
  const first = list.rows.find(({ top, height }) => top + height > offset) ?? list.rows.at(-1);
  const now = rows.find((row) => row.view.tag === first?.view.tag);
  const moved = first && now ? now.top - first.top : 0;
  Object.assign(list, { view, rows });
  scrollTo(list, offset + moved);
  if (moved === 0) return list;
  const keep = view.props.maintainVisibleContentPosition as { autoscrollToTopThreshold?: number };
  const goes = offset * screen.scale <= (keep.autoscrollToTopThreshold ?? -1);
  list.glide = goes ? { to: 0, frames: GLIDE_FRAMES } : null;
  return list;
}

function drawWanted(): void {
  for (const run of commands.splice(0)) run();
  if (wantedSince < Number.POSITIVE_INFINITY) {
    lists = new Map(wantedLists().map((view) => [view.tag, draw(view)]));
  }
  wantedSince = Number.POSITIVE_INFINITY;
}
function drawFrame(): void {
  drawWanted();
  for (const list of lists.values()) {
    if (!list.glide) continue;
    const { to, frames } = list.glide;
    list.glide = frames > 1 ? { to, frames: frames - 1 } : null;
    scrollTo(list, list.offset + (to - list.offset) / frames);
  }
}

/** Where it is on the screen. What is in a row is as large as the row. */
function placeOf({ tag }: Node): { y: number; height: number } {
  const holds = (view: Node): boolean => view.tag === tag || view.children.some(holds);
  for (const list of wantedLists()) {
    const row = rowsOf(list).find(({ view }) => holds(view));
    const { offset = 0 } = lists.get(list.tag) ?? {};
    if (row) return { y: screen.height + offset - row.top - row.height, height: row.height };
  }
  return { y: 0, height: screen.height };
}

export function withLists(fabric: Fabric): Fabric {
  screen = fabric.WINDOW;
  setInterval(drawFrame, FRAME_MS).unref();
  const measureInWindow: Fabric["measuring"]["measureInWindow"] = (view, tellPlace) => {
    const { y, height } = placeOf(view as Node);
    tellPlace(0, y, screen.width, height);
  };
  function createFabric(onError: (error: unknown) => void) {
    const made = fabric.createFabric(onError);
    const { completeRoot, dispatchCommand, registerEventHandler } = made.native;
    Object.assign(made.native, {
      completeRoot(root: number, views: Node[]) {
        // The phone has drawn what was wanted before, while the script was busy.
        if (Date.now() - wantedSince > FRAME_MS) drawFrame();
        wantedSince = Math.min(wantedSince, Date.now());
        wanted.set(root, views);
        listsIn(views).forEach(tellSizes);
        completeRoot(root, views);
      },
      dispatchCommand(view: Node, name: string, given: readonly unknown[]) {
        dispatchCommand(view, name, given);
        if (name !== "scrollTo") return;
        const [, to, isAnimated] = given;
        commands.push(() => {
          const list = lists.get(view.tag);
          if (!list) return;
          list.glide = isAnimated ? { to: Number(to), frames: GLIDE_FRAMES } : null;
          if (!isAnimated) scrollTo(list, Number(to));
        });
      },
      registerEventHandler(handler: Dispatch) {
        dispatch = handler;
        registerEventHandler((instance, event, payload) => {
          if (event !== "topLayout" || !sizes.has(instance)) handler(instance, event, payload);
        });
      },
    });
    return made;
  }
  return { ...fabric, measuring: { ...fabric.measuring, measureInWindow }, createFabric };
}

function shownList(): List {
  drawWanted();
  const list = [...lists.values()].at(-1);
  if (!list) throw new Error("there is no list on the screen");
  return list;
}

/** The texts of the rows on the screen, from top to bottom. Where none is drawn yet, there is an empty one. */
export function rowsInView(): string[] {
  const { rows, offset } = shownList();
  return rows
    .filter(({ top, height }) => top + height > offset && top < offset + screen.height)
    .map(({ text }) => text)
    .reverse();
}

/** A finger on the list. It ends what moves it otherwise. */
export const beginDrag = (): void => tellScroll(shownList(), "topScrollBeginDrag");
/** Towards older messages, or below 0 towards newer ones. */
export const drag = (points: number): void => scrollTo(shownList(), shownList().offset + points);
