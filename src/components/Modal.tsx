import { type ModalProps, Modal as NativeModal } from "react-native";
import { BelowWindows } from "./BelowWindows";
import { useClosing } from "./closings";
import { useCoversLists } from "./inSight";
import { HoldContext } from "./MessageButton";
import { useOpening } from "./useOpening";

/**
 * A window above all others, in place of React Native's own: it doesn't open over the lock, a second tap on
 * what closes it hits nothing, and it is no part of the message that has opened it.
 */
export function Modal({ visible: isWanted = true, children, ...props }: ModalProps) {
  const visible = useOpening(isWanted);
  useClosing(visible);
  useCoversLists(visible && !props.transparent);
  return (
    <NativeModal {...props} visible={visible}>
      <HoldContext value={undefined}>
        <BelowWindows>{children}</BelowWindows>
      </HoldContext>
    </NativeModal>
  );
}
