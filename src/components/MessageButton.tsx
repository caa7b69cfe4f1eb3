import { createContext, useContext } from "react";
import { Pressable, type PressableProps } from "react-native";

/** What a finger does that rests on a message or a post, wherever it lies. Undefined outside of them. */
export const HoldContext = createContext<(() => void) | undefined>(undefined);

/** What buttons in messages are made of. Without a long press a resting finger would do at the end what a tap does. */
export const MessageButton = (props: PressableProps) => (
  <Pressable role="button" onLongPress={useContext(HoldContext)} {...props} />
);
