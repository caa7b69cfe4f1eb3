import { type ModalProps, Modal as NativeModal } from "react-native";
import { BelowWindows } from "./BelowWindows";
import { useClosing } from "./closings";
import { useCoversLists } from "./inSight";

/** A window above all others, in place of React Native's own: a second tap on what closes it hits nothing. */
export function Modal({ visible = true, children, ...props }: ModalProps) {
  useClosing(visible);
  useCoversLists(visible && !props.transparent);
  return (
    <NativeModal {...props} visible={visible}>
      <BelowWindows>{children}</BelowWindows>
    </NativeModal>
  );
}
