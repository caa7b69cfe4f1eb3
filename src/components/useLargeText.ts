import { useWindowDimensions } from "react-native";

/** Below Android's 1.3, which reaches us as a little less. */
const FITS_IN_COLUMNS = 1.29;

/** The user's letters are so large that words and buttons have no room beside each other. */
export const useLargeText = (): boolean => useWindowDimensions().fontScale > FITS_IN_COLUMNS;
