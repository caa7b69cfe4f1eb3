import { runAt } from "@/platform/time/timers";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { failGroupCall } from "./ending";
import { confirmedIn } from "./knownCalls";
import { dropMember, isRecentLink, linkTo } from "./links";

/** Who is still there: phones die, and lose their network, without a word. */

/** Sound can fail for a moment, and a phone change from one network to another. */
const LOST_LIMIT_MS = 60_000;

let stopWaiting: (() => void) | null = null;

function endWaiting(): void {
  stopWaiting?.();
  stopWaiting = null;
}

/**
 * Who waits for the first to come, or was left by all, stays. Who has lost the connection to them has
 * no call any more.
 */
useGroupCall.subscribe(({ callId, participants }, before) => {
  if (participants === before.participants && callId === before.callId) return;
  const isHeard = participants.some(({ connected }) => connected);
  if (isHeard || participants.length === 0 || callId !== before.callId) return endWaiting();
  const isLost = ({ orvelId, connected }: (typeof participants)[number]) =>
    connected && participants.some((one) => one.orvelId === orvelId);
  if (!before.participants.some(isLost)) return;
  stopWaiting = runAt(Date.now() + LOST_LIMIT_MS, () => {
    stopWaiting = null;
    if (isGroupCallRunning()) failGroupCall("groupCall.endedTitle", "groupCall.endedDesc");
  });
});

/** To be called now and then. */
export function dropSilent(): void {
  const { callId, groupId, participants } = useGroupCall.getState();
  if (!callId || !groupId || stopWaiting) return; // then it is this phone that can't be heard
  const unheard = participants
    .filter(({ connected, orvelId }) => !connected && !isRecentLink(linkTo(orvelId)))
    .map(({ orvelId }) => orvelId);
  const present = confirmedIn({ callId, groupId }, unheard);
  for (const orvelId of unheard) if (!present.includes(orvelId)) dropMember(orvelId);
}
