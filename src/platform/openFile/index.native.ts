import { shareAsync } from "expo-sharing";
import type { OpenFile } from "./types";

export const openFile: OpenFile = (uri, name) => shareAsync(uri, { dialogTitle: name });
