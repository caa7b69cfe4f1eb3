import { quiet } from "./quiet";

/**
 * The native side of React Native's renderer: it accepts every view, remembers what is on screen, and
 * tells views of their size as a phone's does.
 */

type Props = Readonly<Record<string, unknown>>;

interface Node {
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
      roots.set(root, children);
      setTimeout(() => roots.get(root)?.forEach(layOut));
    },
    dispatchCommand: (_: object, command: string) => void commands.push(command),
    registerEventHandler(handler: Dispatch) {
      dispatch = handler;
    },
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
    props.accessibilityLabel === text || children.some((child) => child.props.text === text);
  const find = (views: readonly Node[], text: string): Node | undefined => {
    for (const view of views) {
      const found = isOn(view, text) ? view : find(view.children, text);
      if (found) return found;
    }
    return undefined;
  };
  const viewWith = (text: string): Node => {
    const view = find([...roots.values()].flat(), text);
    if (!view) throw new Error(`there is no "${text}" on screen, only ${texts().join(" | ")}`);
    return view;
  };
  /** What a screen reader does, and a finger in the end. */
  const press = (text: string): void => dispatch(viewWith(text).instance, "topClick", {});
  /** A finger itself. Also on a view that has just been covered: its touches may have waited. */
  function touch(text: string): void {
    const { tag: target, instance } = viewWith(text);
    const finger = { identifier: 0, target, pageX: 1, pageY: 1, timestamp: Date.now() };
    const event = { ...finger, changedTouches: [finger] };
    dispatch(instance, "topTouchStart", { ...event, touches: [finger] });
    dispatch(instance, "topTouchEnd", { ...event, touches: [] });
  }

  return { native, parentOf, commands, texts, words, views, buttons, press, touch };
}
