import type { TextInputProps } from "react-native";

/** What lets the return key of a field with several lines send its text, and leaves the field in use. */
export type SendWithReturnKey = (send: () => void) => TextInputProps;
