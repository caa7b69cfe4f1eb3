import { useWindowDimensions } from "react-native";

const ROOMY_HEIGHT = 700;

/** Where the mark and the keys have to move together, or the last row of keys is out of sight. */
export const useLowWindow = (): boolean => useWindowDimensions().height < ROOMY_HEIGHT;
