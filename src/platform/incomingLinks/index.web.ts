import { UNIVERSAL_LINK_HOST } from "@/config";
import type { IncomingLinks } from "./types";

/**
 * A link's path and what follows it also work behind this page's own address. They leave the
 * address bar, and with it the browser's history, at once: they may hold a secret.
 */
function takeFromAddress(): string | null {
  const { pathname, hash } = window.location;
  if (!hash) return null;
  history.replaceState(history.state, "", "/");
  return `${UNIVERSAL_LINK_HOST}${pathname}${hash}`;
}

export const incomingLinks: IncomingLinks = {
  ofWindow: async () => takeFromAddress(),
  onLink(listener) {
    window.addEventListener("hashchange", () => {
      const link = takeFromAddress();
      if (link) listener(link);
    });
  },
};
