import { Linking } from "react-native";
import type { IncomingLinks } from "./types";

export const incomingLinks: IncomingLinks = {
  ofWindow: async () => (await Linking.getInitialURL()) ?? null,
  onLink: (listener) => void Linking.addEventListener("url", ({ url }) => listener(url)),
};
