import { createFields } from "./fields";
import { createFingers } from "./fingers";
import { createHandOver } from "./handOver";
import { quiet } from "./quiet";

/**
 * The native side of React Native's renderer: it accepts every view, remembers what is on screen, and
 * tells views of their size as a phone's does.
 */

type Props = Readonly<Record<string, unknown>>;

export interface Node {
  tag: number;
  viewName: string;
  props: Props;
  children: Node[];
  /** React's own, to which events go. */
  instance: object;
}

type Dispatch = (instance: object, event: string, payload: object) => void;

export const WINDOW = { width: 412, height: 915, scale: 2.625, fontScale: 1 };
const FRAME = { x: 0, y: 0, width: WINDOW.width, height: WINDOW.height };
const INSETS = { top: 24, bottom: 16, left: 0, right: 0 };

const TEXTS: ReadonlySet<string> = new Set(["RCTText", "RCTVirtualText", "AndroidTextInput"]);

/** What is changed in a discrete event is drawn before anything else happens. */
const PRIORITIES = {
  unstable_DefaultEventPriority: 0,
  unstable_DiscreteEventPriority: 1,
  unstable_ContinuousEventPriority: 2,
  unstable_IdleEventPriority: 3,
};

const SPOKEN = ["accessibilityLabel", "accessibilityHint", "placeholder", "text", "title"];

type TellSize = (...sizes: number[]) => void;

/** Every view is as large as the screen. */
export const measuring = {
  measure: (_: unknown, tell: TellSize) => tell(0, 0, FRAME.width, FRAME.height, 0, 0),
  measureInWindow: (_: unknown, tell: TellSize) => tell(0, 0, FRAME.width, FRAME.height),
  measureLayout: (_: unknown, __: unknown, ___: unknown, tell: TellSize) =>
    tell(0, 0, FRAME.width, FRAME.height),
  getBoundingClientRect: () => [0, 0, FRAME.width, FRAME.height],
};

const withProps = (node: Node, props: Props): Node => ({
  ...node,
  props: { ...node.props, ...props },
});

export function createFabric(onError: (error: unknown) => void) {
  const roots = new Map<number, Node[]>();
  /** What views were told to do, such as "focus". */
  const commands: string[] = [];
  /** Views that know their size. */
  const laidOut = new Set<number>();
  let dispatch: Dispatch = () => {};
  let priority: number = PRIORITIES.unstable_DefaultEventPriority;
  const handOver = createHandOver();
  const fields = createFields(
    ({ instance }, event, payload) => dispatch(instance, event, payload),
    handOver,
  );
  let whileDrawn: (() => void) | undefined;

  function layOut(node: Node): void {
    for (const child of node.children) {
      if (child.viewName === "RCTRawText" && !TEXTS.has(node.viewName)) {
        onError(new Error(`a text outside of <Text>, which no phone shows: ${child.props.text}`));
      }
      layOut(child);
    }
    if (laidOut.has(node.tag)) return;
    laidOut.add(node.tag);
    if (node.props.onLayout) dispatch(node.instance, "topLayout", { layout: FRAME });
    if (node.viewName === "RNCSafeAreaProvider") {
      dispatch(node.instance, "topInsetsChange", { insets: INSETS, frame: FRAME });
    }
  }

  const native = quiet({
    createNode: (
      tag: number,
      viewName: string,
      _root: number,
      props: Props | null,
      instance: object,
    ): Node => ({ tag, viewName, props: props ?? {}, children: [], instance }),
    cloneNode: (node: Node): Node => ({ ...node }),
    cloneNodeWithNewChildren: (node: Node): Node => ({ ...node, children: [] }),
    cloneNodeWithNewProps: (node: Node, props: Props): Node => withProps(node, props),
    cloneNodeWithNewChildrenAndProps: (node: Node, props: Props): Node => ({
      ...withProps(node, props),
      children: [],
    }),
    appendChild(parent: Node, child: Node): Node {
      parent.children.push(child);
      return child;
    },
    createChildSet: (): Node[] => [],
    appendChildToSet: (children: Node[], child: Node) => void children.push(child),
    completeRoot(root: number, children: Node[]) {
      const work = whileDrawn;
      whileDrawn = undefined;
      if (work) handOver.holdBack(work);
      roots.set(root, children);
      fields.mount([...roots.values()].flat());
      setTimeout(() => roots.get(root)?.forEach(layOut));
    },
    dispatchCommand(view: Node, command: string, given?: readonly unknown[]) {
      commands.push(command);
      fields.command(view, command, given);
    },
    /** Where a screen reader is sent. */
    sendAccessibilityEvent(view: Node, event: string) {
      commands.push(`${event} ${wordsIn(view).join(" ")}`);
    },
    registerEventHandler(handler: Dispatch) {
      dispatch = (...event) => {
        priority = PRIORITIES.unstable_DiscreteEventPriority;
        try {
          handler(...event);
        } finally {
          priority = PRIORITIES.unstable_DefaultEventPriority;
        }
      };
    },
    ...PRIORITIES,
    unstable_getCurrentEventPriority: () => priority,
  });

  const parentIn = (views: readonly Node[], tag: number): Node | undefined => {
    for (const view of views) {
      const isParent = view.children.some((child) => child.tag === tag);
      const found = isParent ? view : parentIn(view.children, tag);
      if (found) return found;
    }
    return undefined;
  };
  /** What a view lies in, as React knows it. By this a touch finds who wants it. */
  const parentOf = ({ tag }: Node): object | undefined =>
    parentIn([...roots.values()].flat(), tag)?.instance;

  const textIn = ({ props, children }: Node): string[] => [
    ...(typeof props.text === "string" ? [props.text] : []),
    ...children.flatMap(textIn),
  ];
  /** What can be read on screen, in the order of the views. */
  const texts = (): string[] => [...roots.values()].flatMap((views) => views.flatMap(textIn));

  const wordsIn = (node: Node): string[] => {
    if (node.props.display === "none") return [];
    const said = SPOKEN.map((name) => node.props[name]).filter((text) => typeof text === "string");
    const isText = node.viewName === "RCTText";
    return [...said, ...(isText ? [textIn(node).join("")] : node.children.flatMap(wordsIn))];
  };
  /** What can be read and what a screen reader says, each text whole. */
  const words = (): string[] => [...roots.values()].flatMap((views) => views.flatMap(wordsIn));

  const ofKind = (node: Node, kind: string): Props[] => [
    ...(node.viewName.endsWith(kind) ? [node.props] : []),
    ...node.children.flatMap((child) => ofKind(child, kind)),
  ];
  /** What the views of a kind were told, by the end of its name. */
  const views = (kind: string): Props[] =>
    [...roots.values()].flatMap((drawn) => drawn.flatMap((view) => ofKind(view, kind)));

  const buttonsIn = (node: Node): Node[] => {
    if (node.props.importantForAccessibility === "no-hide-descendants") return [];
    return [...(node.props.onClick ? [node] : []), ...node.children.flatMap(buttonsIn)];
  };
  /** What a finger can press, by what is on it. */
  const buttons = (): Map<string, () => void> =>
    new Map(
      [...roots.values()]
        .flatMap((views) => views.flatMap(buttonsIn))
        .map((node) => [wordsIn(node).join(" "), () => dispatch(node.instance, "topClick", {})]),
    );

  const isOn = ({ props, children }: Node, text: string): boolean =>
    [props.accessibilityLabel, props.placeholder].includes(text) ||
    children.some((child) => child.props.text === text);
  /** From the outermost view to the one that has it. */
  const find = (views: readonly Node[], text: string): Node[] => {
    for (const view of views) {
      if (view.props.display === "none") continue;
      if (isOn(view, text)) return [view];
      const inner = find(view.children, text);
      if (inner.length > 0) return [view, ...inner];
    }
    return [];
  };
  const pathTo = (text: string): Node[] => {
    const path = find([...roots.values()].flat(), text);
    if (path.length > 0) return path;
    throw new Error(`there is no "${text}" on screen, only ${texts().join(" | ")}`);
  };
  const tell = (view: Node | undefined, event: string, payload: object): void =>
    handOver.tell(() => view && dispatch(view.instance, event, payload));
  /** What a screen reader does, and a finger in the end. */
  const press = (text: string): void => tell(pathTo(text).at(-1), "topClick", {});

  const firstOf = (nodes: readonly Node[], kind: string): Node | undefined => {
    for (const node of nodes) {
      const found = node.viewName.endsWith(kind) ? node : firstOf(node.children, kind);
      if (found) return found;
    }
    return undefined;
  };
  /** What a view hands on of a finger, with a place of its own counting, by the end of its kind's name. */
  function touchIn(
    kind: string,
    phase: "Start" | "Move" | "End",
    place: number,
    fingers = 1,
  ): void {
    const view = firstOf([...roots.values()].flat(), kind);
    if (!view) throw new Error(`there is no ${kind} on screen`);
    const at = { pageX: place, pageY: place, timestamp: Date.now() };
    const finger = { identifier: 0, target: view.tag, ...at };
    const touches = phase === "End" ? [] : Array(fingers).fill(finger);
    tell(view, `topTouch${phase}`, { ...finger, changedTouches: [finger], touches });
  }

  return {
    ...{ native, parentOf, commands, texts, words, views, buttons, press, touchIn, fields },
    fingers: createFingers(pathTo, tell, fields.touch),
    whileBusy: handOver.whileBusy,
    /** Touches and letters that come while React Native draws the next time, before it is seen. */
    whileDrawing(work: () => void): void {
      whileDrawn = work;
    },
  };
}
