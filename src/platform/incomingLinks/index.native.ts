import { Linking } from "react-native";
import type { IncomingLinks } from "./types";

let isGiven = false;

export const incomingLinks: IncomingLinks = {
  async first() {
    if (isGiven) return null;
    isGiven = true;
    return Linking.getInitialURL();
  },
  onLink(listener) {
    const subscription = Linking.addEventListener("url", ({ url }) => listener(url));
    return () => subscription.remove();
  },
};
