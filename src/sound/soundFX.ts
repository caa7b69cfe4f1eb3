import { AccessibilityInfo } from "react-native";
import { haptics } from "@/platform/haptics";
import { sounds } from "@/platform/sounds";
import type { SoundFile, SoundPlayer } from "@/platform/sounds/types";
import callConnected from "../../assets/sounds/call_connected.mp3";
import callEnded from "../../assets/sounds/call_ended.mp3";
import callIncoming from "../../assets/sounds/call_incoming.mp3";
import callRingback from "../../assets/sounds/call_ringback.mp3";
import msgReceived from "../../assets/sounds/msg_received.mp3";
import msgSent from "../../assets/sounds/msg_sent.mp3";

interface Effect {
  file: SoundFile;
  cue: () => void;
  loops?: boolean;
  /** Ends every other sound first. */
  endsOthers?: boolean;
}

const light = () => haptics.impact("light");
const heavy = () => haptics.impact("heavy");

const EFFECTS = {
  msgSent: { file: msgSent, cue: light },
  msgReceived: { file: msgReceived, cue: haptics.success },
  callRingback: { file: callRingback, cue: light, loops: true },
  callIncoming: { file: callIncoming, cue: heavy, loops: true },
  callConnected: { file: callConnected, cue: light, endsOthers: true },
  callEnded: { file: callEnded, cue: haptics.success, endsOthers: true },
} satisfies Record<string, Effect>;

/** One use of an effect, from its call until it sounds. */
interface Use {
  effect: Effect;
  /** Told to stop before it was heard. */
  silenced: boolean;
}

const players = new Map<SoundFile, SoundPlayer>();
const loading = new Map<SoundFile, Promise<SoundPlayer>>();
const waiting = new Set<Use>();
let modeSet = false;

async function setMode(): Promise<void> {
  if (modeSet) return;
  try {
    await sounds.setMode();
    modeSet = true;
  } catch {
    // The sound plays all the same, and the next one tries again.
  }
}

async function load(file: SoundFile): Promise<SoundPlayer> {
  try {
    const player = await sounds.load(file);
    players.set(file, player);
    return player;
  } finally {
    loading.delete(file);
  }
}

/** Two uses that find the file unread share one load. */
function playerFor(file: SoundFile): Promise<SoundPlayer> {
  const player = loading.get(file) ?? load(file);
  loading.set(file, player);
  return player;
}

async function play(use: Use): Promise<void> {
  const { file, loops = false } = use.effect;
  await setMode();
  const player = players.get(file) ?? (await playerFor(file));
  if (!use.silenced) await player.start(loops);
}

/** A player that no longer works is replaced by a new one. */
async function playOrReload(use: Use): Promise<void> {
  const { file } = use.effect;
  const wasLoaded = players.has(file);
  try {
    await play(use);
  } catch {
    players.delete(file);
    if (wasLoaded && !use.silenced) await play(use).catch(() => {});
  }
}

async function stopOthers(use?: Use): Promise<void> {
  for (const other of waiting) if (other !== use) other.silenced = true;
  await Promise.allSettled([...players.values()].map((player) => player.stop()));
}

async function give(effect: Effect): Promise<void> {
  const use: Use = { effect, silenced: false };
  waiting.add(use);
  const reduceMotion = await AccessibilityInfo.isReduceMotionEnabled().catch(() => false);
  effect.cue();
  if (effect.endsOthers) await stopOthers(use);
  if (!reduceMotion) await playOrReload(use);
  waiting.delete(use);
}

/** The app's short sounds, each with its cue for the hand. Nothing here ever fails. */
export const SoundFX = {
  msgSent: () => give(EFFECTS.msgSent),
  msgReceived: () => give(EFFECTS.msgReceived),
  callRingback: () => give(EFFECTS.callRingback),
  callIncoming: () => give(EFFECTS.callIncoming),
  callConnected: () => give(EFFECTS.callConnected),
  callEnded: () => give(EFFECTS.callEnded),
  stopAll: () => stopOthers(),
};
