import { isPowChallenge, solvePoW } from "@/net/proofOfWork";
import type { TorSioSocket } from "@/net/torSocket";
import type { MailboxAck, WireEnvelope } from "@/types/wire";
import { isNumber, isRecord, isText } from "@/utils/json";

export const ACK_LIMIT_MS = 15_000;
/** A few seconds of work; ten bits more would keep a phone busy for an hour. */
const MAX_WORK_BITS = 22;

export type Solve = (challenge: string, difficulty: number) => Promise<string>;

function parseAck(answer: unknown): MailboxAck | null {
  if (!isRecord(answer)) return null;
  const { ok, delivered, error, challenge, difficulty } = answer;
  return {
    ok: ok === true,
    ...(typeof delivered === "boolean" && { delivered }),
    ...(isText(error) && { error }),
    ...(isText(challenge) && { challenge }),
    ...(isNumber(difficulty) && { difficulty }),
  };
}

/** Null when no answer came in time. */
const emitOnce = (
  socket: Pick<TorSioSocket, "timeout">,
  envelope: WireEnvelope,
  limitMs: number,
): Promise<MailboxAck | null> =>
  new Promise((resolve) => {
    socket.timeout(limitMs).emit("envelope:mb", envelope, (error, answer) => {
      resolve(error ? null : parseAck(answer));
    });
  });

/** Puts an envelope into the mailbox it names. Work that the relay asks for is done once, and little. */
export async function putIntoMailbox(
  socket: Pick<TorSioSocket, "timeout">,
  envelope: WireEnvelope,
  limitMs = ACK_LIMIT_MS,
  solve: Solve = solvePoW,
): Promise<MailboxAck | null> {
  const answer = await emitOnce(socket, envelope, limitMs);
  if (!answer || answer.ok || answer.error !== "pow_required" || !isPowChallenge(answer)) {
    return answer;
  }
  const { challenge, difficulty } = answer;
  if (difficulty > MAX_WORK_BITS) return answer;
  const nonce = await solve(challenge, difficulty).catch(() => null);
  if (nonce === null) return answer;
  return emitOnce(socket, { ...envelope, pow: { challenge, nonce } }, limitMs);
}
