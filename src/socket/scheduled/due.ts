import type { Identity } from "@/crypto/identity";
import { getScheduled, loadPendingScheduled, perProfile } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { appState } from "@/platform/appState";
import { isPicking } from "@/platform/pickers/picking";
import { namedTimers } from "@/platform/time/namedTimers";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { isDuress } from "@/store/shownData";
import type { ScheduledMessage } from "@/types/queue";
import { inLanes } from "@/utils/inLanes";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { settleClock } from "../connection/clockWatch";
import { flushOutbox } from "../outbox";
import { isConnected } from "../relaySocket";
import { sendChannelPost } from "./channelPost";
import { pretendToSend } from "./decoy";
import { sendGroupPost } from "./groupPost";
import type { Outcome } from "./outcome";
import { settle, timeFor } from "./settle";
import { sendScheduledText } from "./text";

/**
 * Sends what the user has scheduled once its time has come: by a timer, at each login, and when the
 * system wakes the app for it.
 */

const RETRY_MS = 60_000;
/** Recipients at once: one whose relay hangs doesn't hold up the others. */
const LANES = 4;

export const isDue = (row: ScheduledMessage): boolean =>
  row.status === "pending" && row.sendAt <= timeFor(row);

/**
 * What is corrected goes out once, and corrected. Who leaves the app has given it up, unless it is to
 * pick a file for it.
 */
const isBeingChanged = (id: string): boolean =>
  useScheduledMessages.getState().beingChangedId === id &&
  (appState.current() === "active" || isPicking());

interface Try {
  /** When it began, epoch ms. */
  at: number;
  isRefused: boolean;
  isHeld: boolean;
}

/** The clock may have been put back: what it said before doesn't count any more. */
const ifPast = (time: number): number => (time <= Date.now() ? time : 0);

const runs = perProfile(() => ({
  /** Epoch ms. */
  latestAt: 0,
  loginAt: 0,
  /** The latest one of each row that is still here, by id. */
  tries: new Map<string, Try>(),
}));

/** A minute after a try. Who didn't answer may do so on a new connection. */
function nextTryAt(id: string): number {
  const { tries, loginAt } = runs();
  const latest = tries.get(id);
  const at = ifPast(latest?.at ?? 0);
  return at > 0 && (latest?.isRefused || at > ifPast(loginAt)) ? at + RETRY_MS : at;
}

/** To be called at each login. */
export function sendDueAfterLogin(): Promise<void> {
  runs().loginAt = Date.now();
  return sendDueMessages();
}

/**
 * Ends when all that is due has been tried. A run can take as long as an upload: what comes due meanwhile
 * goes out in the next one, beside it. Never fails.
 */
export async function sendDueMessages(): Promise<void> {
  const running = run().catch(() => {}); // another profile, or the storage: the next run has it again
  planNextRun();
  await running;
  planNextRun();
}

async function run(): Promise<void> {
  runs().latestAt = Date.now();
  if (isDuress()) {
    if (!isConnected()) return; // they wait, as anywhere
    const pretend = () => pretendToSend(useScheduledMessages.getState().scheduled.filter(isDue));
    return inTurn(locks.scheduledTo("nobody"), pretend); // else two runs show the same one
  }
  const { identity } = useIdentity.getState();
  if (!identity) return;
  await runForProfile(identity.secretKey.slot, async (checkProfile) => {
    const due = (await loadPendingScheduled()).filter(isDue);
    if (due.length === 0) return;
    await useMessages.getState().loadAllEphemeralTimers();
    if (isConnected()) {
      await settleClock(identity); // it is looked at again for each of them
      await flushOutbox(identity); // what was written before leaves before
    }
    checkProfile();
    const byTurn = new Map<string, string[]>();
    for (const row of due) {
      const turn = turnOf(row);
      byTurn.set(turn, [...(byTurn.get(turn) ?? []), row.id]);
    }
    await inLanes([...byTurn], LANES, ([turn, ids]) =>
      inTurn(locks.scheduledTo(turn), () => sendInOrder(turn, ids, identity, checkProfile)),
    );
  });
}

/** One recipient's follow one another, except for posts that are held up by their files. */
const turnOf = ({ id, recipientOrvelId }: ScheduledMessage): string =>
  runs().tries.get(id)?.isHeld ? id : recipientOrvelId;

/** The rest waits with one that couldn't be sent. */
async function sendInOrder(
  turn: string,
  ids: readonly string[],
  identity: Identity,
  checkProfile: () => void,
): Promise<void> {
  checkProfile(); // another run may have been at it until now
  for (const id of ids) {
    const row = await getScheduled(id);
    if (!row || !isDue(row) || turnOf(row) !== turn) continue; // cancelled, changed or held since
    const at = Date.now();
    if (nextTryAt(id) > at) return;
    if (isBeingChanged(id)) continue;
    const outcome = await send(row, identity, checkProfile);
    await settle(row, outcome);
    if (outcome === "waits") return;
    if (outcome === "sent" || outcome === "failed" || outcome === "withdrawn") continue;
    const isHeld = outcome === "held";
    runs().tries.set(id, { at, isRefused: outcome === "refused", isHeld });
    if (!isHeld) return;
  }
}

async function send(
  row: ScheduledMessage,
  identity: Identity,
  checkProfile: () => void,
): Promise<Outcome> {
  if (!row.groupId && !row.channelId) return sendScheduledText(row, identity, checkProfile);
  try {
    return await (row.groupId ? sendGroupPost : sendChannelPost)(row, identity, checkProfile);
  } catch {
    checkProfile();
    return isConnected() ? "refused" : "unanswered";
  }
}

const timers = namedTimers<"run" | "clock">();
/** Dates are worked out anew so often, as nobody tells when the clock is set. */
const CLOCK_CHECK_MS = 60_000;

/** To be called whenever the list has changed. */
export function planNextRun(): void {
  const latestAt = ifPast(runs().latestAt);
  const loginAt = ifPast(runs().loginAt);
  const dates = useScheduledMessages
    .getState()
    .scheduled.filter(({ status }) => status === "pending")
    .map(({ id, sendAt, createdAt }) => Math.max(sendAt, ifPast(createdAt), nextTryAt(id)))
    // What the latest run had to leave waits for something else than time, such as a login.
    .map((date) => (date <= latestAt && loginAt <= latestAt ? latestAt + RETRY_MS : date));
  timers.clear();
  if (dates.length === 0) return;
  timers.setDate("run", Math.min(...dates), () => void sendDueMessages());
  timers.set("clock", CLOCK_CHECK_MS, planNextRun);
}
