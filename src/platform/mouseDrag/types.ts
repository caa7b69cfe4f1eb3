/** A swipe made with a mouse presses nothing when it ends, as one made with a finger. */
export type EndDragsWithoutClick = () => void;
