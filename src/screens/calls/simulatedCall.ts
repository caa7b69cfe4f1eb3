/*
 * Lets the user pick an outgoing or incoming call in an alert and then plays it by moving the call
 * store along on timers. No connection is made here.
 */
import { ring } from "@/calls/oneToOne";
import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { type CallMedia, useCall } from "@/store/call";

/** Where the app runs without its own native modules, its call screens can still be looked at. */

const CALL_ID = "mock-call-id";

/**
 * The timer's handle is dropped, so a step can't be cancelled; changeTo checks instead whether it
 * still applies.
 */
const after = (delayMs: number, step: () => void): void => void setTimeout(step, delayMs);

const changeTo = (status: "connecting" | "in-call"): void => {
  // Read when the timer fires: if the store holds another call id by then, its status is left
  // alone.
  const { callId, setStatus } = useCall.getState();
  if (callId === CALL_ID) setStatus(status);
};

export function simulateCall(contactId: string, media: CallMedia): void {
  const ringOut = () => {
    useCall.getState().startOutgoing(contactId, CALL_ID, media);
    // Both delays count from the start, so "connecting" lasts 1.5 seconds.
    after(2000, () => changeTo("connecting"));
    after(3500, () => changeTo("in-call"));
  };
  const ringIn = () =>
    after(1000, () => {
      useCall.getState().startIncoming(contactId, CALL_ID, media, "mock-offer-sdp");
      ring();
    });
  themedAlert(i18n.t("chat.callSimulator"), i18n.t("chat.callSimulatorDesc"), [
    { text: i18n.t("common.cancel"), style: "cancel" },
    { text: i18n.t("chat.outgoing"), onPress: ringOut },
    { text: i18n.t("chat.incoming"), onPress: ringIn },
  ]);
}
