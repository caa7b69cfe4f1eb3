import type { Node } from "./fabric";

/** From the outermost view to the one that is touched. */
type Path = readonly Node[];
type Tell = (view: Node, event: string, payload: object) => void;

const isDisabled = ({ props }: Node): boolean =>
  (props.accessibilityState as { disabled?: boolean } | undefined)?.disabled ?? false;

const isTarget = (view: Node): boolean =>
  view.props.pointerEvents !== "box-none" && !isDisabled(view);

/** What lies on top of what is disabled can be met. */
function withCover(path: Path): Path {
  const view = path.at(-1);
  const cover = view && isDisabled(view) ? view.children.at(-1) : undefined;
  return cover ? [...path, cover] : path;
}

/** What a finger meets, by `TouchTargetHelper.kt`. Nothing lies behind it but what it lies in. */
function targetOf(pathToView: Path): Node {
  const path = withCover(pathToView);
  const closed = path.findIndex(({ props }) => props.pointerEvents === "none");
  const whole = path.findIndex(({ props }) => props.pointerEvents === "box-only");
  const ends = [closed, whole + 1, path.length].filter((end) => end > 0);
  const open = path.slice(0, Math.min(...ends));
  const target = open.findLast(isTarget) ?? path[0];
  if (!target) throw new Error("there is nothing to touch");
  return target;
}

/** `lift` hears what was touched, after the script. */
export function createFingers(
  pathTo: (text: string) => Path,
  tell: Tell,
  lift: (view: Node) => void,
) {
  function createFinger(text: string) {
    const view = targetOf(pathTo(text));
    const send = (event: string, pageX: number, isDown: boolean) => {
      const finger = { identifier: 0, target: view.tag, pageX, pageY: 1, timestamp: Date.now() };
      const touches = isDown ? [finger] : [];
      tell(view, event, { ...finger, changedTouches: [finger], touches });
    };
    send("topTouchStart", 1, true);
    return {
      move: (byPoints: number) => send("topTouchMove", 1 + byPoints, true),
      end() {
        send("topTouchEnd", 1, false);
        lift(view);
      },
    };
  }

  return {
    /** Also on a view that has just been covered: its touches may have waited. */
    touch: (text: string): void => createFinger(text).end(),
    /** Fingers that stay where they are move a little. */
    async hold(text: string, forMs: number): Promise<void> {
      const finger = createFinger(text);
      for (const byPoints of [1, 3, 2]) {
        await new Promise((resolve) => setTimeout(resolve, forMs / 3));
        finger.move(byPoints);
      }
      finger.end();
    },
  };
}
