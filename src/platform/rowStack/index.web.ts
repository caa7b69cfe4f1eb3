import type { ViewStyle } from "react-native";

const block: object = { display: "block" };

/**
 * For what holds a long list's rows. In a flexible box, which everything else is, a browser measures all of
 * them anew whenever one comes.
 */
export const ROW_STACK: ViewStyle = block;
