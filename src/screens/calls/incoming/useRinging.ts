import { useEffect } from "react";
import { ringOnPage } from "@/calls/oneToOne";
import { useIsSeen } from "@/components/shown";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { sendText } from "@/socket/sendText";
import { SoundFX } from "@/sound/soundFX";
import { useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";

/** The caller hears of the refusal by then, wherever the text has got to. */
const REPLY_LIMIT_MS = 5_000;

interface Answers {
  onAccept: () => void;
  onReject: () => void;
}

const ringsStill = (callId: string | null): boolean => {
  const { callId: current, status } = useCall.getState();
  return current === callId && status === "incoming-ringing";
};

/** Rings as long as its page can be seen, and carries out what the user has chosen, also elsewhere. */
export function useRinging({ onAccept, onReject }: Answers) {
  const callId = useCall((s) => s.callId);
  const chosen = useCall((s) => (s.pendingActionCallId === s.callId ? s.pendingAction : null));

  const isSeen = useIsSeen();
  useEffect(() => {
    if (!isSeen) return;
    const stop = ringOnPage(() => void SoundFX.callIncoming());
    return () => {
      stop();
      void SoundFX.stopAll();
    };
  }, [isSeen]);

  const accept = () => {
    void SoundFX.callConnected();
    onAccept();
  };
  const decline = () => {
    void SoundFX.callEnded();
    onReject();
  };
  /** Declines no call but the one it answers: the next one may ring by the time the text is out. */
  const replyAndDecline = async (text: string) => {
    void SoundFX.stopAll();
    await reply(text).catch(() => {});
    if (ringsStill(callId)) decline();
  };

  // "Accept" can be pressed outside just before the return to the app, and the lock with it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each choice
  useEffect(() => {
    if (!chosen || (chosen === "accept" && !isSeen)) return;
    useCall.getState().setPendingAction(null);
    if (chosen === "accept") accept();
    else decline();
  }, [chosen, isSeen]);

  return { accept, decline, replyAndDecline };
}

async function reply(text: string): Promise<void> {
  const { identity } = useIdentity.getState();
  const { peer } = useCall.getState();
  const contact = peer && useContacts.getState().get(peer);
  if (!identity || !contact) return;
  await withTimeLimit(REPLY_LIMIT_MS, "the reply takes too long", () =>
    sendText({ identity, contact, text }),
  );
}
