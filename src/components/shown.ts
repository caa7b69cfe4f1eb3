import { createContext, useContext } from "react";

/**
 * Whether a screen can be seen. One that is covered keeps what was typed in it, but doesn't count as
 * open: what it does when it opens depends on this, and is done again when it comes back.
 */
export const ShownContext = createContext(true);

export const useIsShown = (): boolean => useContext(ShownContext);
