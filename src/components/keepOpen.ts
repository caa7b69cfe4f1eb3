import { appState } from "@/platform/appState";

/**
 * Opens media now and whenever the user comes back to the app: decrypted copies don't outlast a time
 * away. Returns the function that ends it.
 */
export function keepOpen(open: () => void): () => void {
  open();
  return appState.onChange((status) => {
    if (status === "active") open();
  });
}
