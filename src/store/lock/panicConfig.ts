import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import { toB64, utf8 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { isNumber, isRecord, isText, parseJson } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { useIdentity } from "../identity";

/** What the phone does for somebody under pressure. The same for all profiles. */

export const PANIC_GESTURES = ["shake", "tap", "hold"] as const;
export type PanicGesture = "off" | (typeof PANIC_GESTURES)[number];

export interface PanicConfig {
  gesture: PanicGesture;
  /** Whether the decoy's PIN is switched on; undefined where that was never said. */
  duressPin?: boolean;
  pinHash?: string;
  pinLength?: number;
  hidePin: boolean;
  autoWipe: boolean;
  remoteToken?: string;
  remoteTokenSig?: string;
}

const ITEM = "orvel.panic.v1";
export const PANIC_LINK = "corvane://panic";

const isGesture = (value: unknown): value is PanicGesture =>
  value === "off" || (PANIC_GESTURES as readonly unknown[]).includes(value);
const filled = (value: unknown): string | undefined =>
  isText(value) && value !== "" ? value : undefined;

class BrokenPanicConfigError extends Error {}

/** Fails when the item can't be read, or holds something else. */
async function readRecord(): Promise<Record<string, unknown>> {
  const text = await ss.get(ITEM);
  if (!text) return {};
  const record = parseJson(text);
  if (!isRecord(record)) throw new BrokenPanicConfigError("the panic settings can't be read");
  return record;
}

export async function readPanicConfig(): Promise<PanicConfig> {
  const record = await readRecord();
  return {
    gesture: isGesture(record.gesture) ? record.gesture : "off",
    duressPin: typeof record.duressPin === "boolean" ? record.duressPin : undefined,
    pinHash: filled(record.pinHash),
    pinLength: isNumber(record.pinLength) ? record.pinLength : undefined,
    hidePin: record.hidePin === true,
    autoWipe: record.autoWipe === true,
    remoteToken: filled(record.remoteToken),
    remoteTokenSig: filled(record.remoteTokenSig),
  };
}

/** Text that holds no settings counts as none: nobody could read it better later. */
export const readUsablePanicConfig = (): Promise<PanicConfig> =>
  readPanicConfig().catch((error) => {
    if (error instanceof BrokenPanicConfigError) return NO_SETTINGS;
    throw error;
  });

const NO_SETTINGS: PanicConfig = { gesture: "off", hidePin: false, autoWipe: false };

/** The hash of the decoy's PIN while that PIN opens the decoy. */
export const activeDuressHash = ({ duressPin, pinHash }: PanicConfig): string | null =>
  duressPin === false ? null : (pinHash ?? null);

/** What isn't named stays. Undefined removes a field. Fails when nothing was changed. */
export const updatePanicConfig = (changes: Partial<PanicConfig>): Promise<void> =>
  inTurn(locks.item(ITEM), async () => {
    const { pinValue: _, ...record } = await readRecord(); // an early version kept the PIN itself
    await ss.set(ITEM, JSON.stringify({ ...record, ...changes }));
  });

/** Null when there is none, or not a whole one. */
export const panicLinkOf = ({ remoteToken, remoteTokenSig }: PanicConfig): string | null =>
  remoteToken && remoteTokenSig
    ? `${PANIC_LINK}?token=${remoteToken}&sig=${encodeURIComponent(remoteTokenSig)}`
    : null;

/** In place of the link before, which no longer works. It is good while this identity is active. */
export async function makePanicLink(): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) throw new Error("no identity");
  const remoteToken = randomUuid();
  const remoteTokenSig = toB64(vault.sign(identity.signingSecretKey, utf8(remoteToken)));
  await updatePanicConfig({ remoteToken, remoteTokenSig });
}
