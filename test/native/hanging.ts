import type { Node } from "./fabric";

const EVENTS =
  /^on(Click|Pointer|GotPointer|LostPointer|Touch|Responder|StartShould|MoveShould|ShouldBlock)/;

const USUAL: Readonly<Record<string, unknown>> = {
  ...{ opacity: 1, overflow: "visible", importantForAccessibility: "auto" },
  ...{ cursor: "auto", mixBlendMode: "normal", isolation: "auto" },
};

const NEEDS_VIEW = `
  nativeID accessible elevation shadowColor removeClippedSubviews
  accessibilityElementsHidden accessibilityViewIsModal
`;
const NEEDS_VIEW_IF_FILLED = ["transform", "filter", "accessibilityOrder"];

/**
 * Whether Android has a view for it in which those of its children hang. Else they hang further out,
 * and are hung up anew when that changes: see `ViewShadowNode.cpp`.
 */
export function holdsChildren({ viewName, props }: Node): boolean {
  const isThere = (value: unknown) => value !== undefined && value !== null;
  return (
    viewName !== "RCTView" ||
    props.collapsable === false ||
    props.pointerEvents === "none" ||
    props.pointerEvents === "box-only" ||
    props.display === "none" ||
    (isThere(props.zIndex) && props.position !== "static") ||
    NEEDS_VIEW.trim()
      .split(/\s+/)
      .some((name) => props[name]) ||
    NEEDS_VIEW_IF_FILLED.some((name) => isThere(props[name]) && String(props[name]) !== "") ||
    Object.entries(USUAL).some(([name, usual]) => (props[name] ?? usual) !== usual) ||
    Object.keys(props).some((name) => props[name] && EVENTS.test(name))
  );
}
