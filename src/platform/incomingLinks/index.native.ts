import { Linking } from "react-native";
import type { IncomingLinks } from "./types";

export const incomingLinks: IncomingLinks = {
  ofWindow: async () => Linking.getInitialURL(),
  onLink: (listener) => void Linking.addEventListener("url", ({ url }) => listener(url)),
};
