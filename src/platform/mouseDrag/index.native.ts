import type { EndDragsWithoutClick } from "./types";

/** There is no mouse. */
export const endDragsWithoutClick: EndDragsWithoutClick = () => {};
