import { useWindowDimensions } from "react-native";

const FITS_IN_COLUMNS = 1.3;

/** The user's letters are so large that words and buttons have no room beside each other. */
export const useLargeText = (): boolean => useWindowDimensions().fontScale > FITS_IN_COLUMNS;
