import type { BackKey } from "./types";

const GUARD = "corvane back key";

/**
 * A page hears of the browser's back button only when it leads to another entry of the page's own.
 * So there is one more than the user sees, made at the first touch: browsers pass over older ones.
 */
export const backKey: BackKey = {
  onPress(listener) {
    const guard = () => {
      if (history.state !== GUARD) history.pushState(GUARD, "");
    };
    const pressed = () => {
      if (history.state === GUARD) return; // the forward button
      if (location.hash) return; // a link in the address bar: none is left there once it is opened
      if (listener()) guard();
      else history.back();
    };
    window.addEventListener("pointerdown", guard);
    window.addEventListener("popstate", pressed);
    return () => {
      window.removeEventListener("pointerdown", guard);
      window.removeEventListener("popstate", pressed);
    };
  },
  leaveApp() {}, // it is the Escape key, which closes no page
};
