/*
 * Runs the chosen suites one after the other and prints a line for each result. Before them it
 * times a single X25519 operation, so that aims can be given as multiples of it and hold on fast
 * and slow computers alike.
 */
import { nacl } from "@/crypto/primitives";
import { bootPlatform } from "@/platform/boot";
import { type BenchResult, microsOf } from "./measure";

/**
 * Each suite is imported only when its turn comes, so one that isn't chosen loads nothing. They
 * run in the order of this table, whatever the order of `names`.
 */
const suites: Record<string, () => Promise<BenchResult[]>> = {
  ratchet: async () => (await import("./ratchet")).benchRatchet(),
  envelope: async () => (await import("./envelope")).benchEnvelopes(),
  database: async () => (await import("./database")).benchDatabase(),
  people: async () => (await import("./people")).benchPeople(),
  start: async () => (await import("./start")).benchStart(),
  engine: async () => (await import("./engine")).benchEngine(),
  waiting: async () => (await import("./waiting")).benchWaiting(),
  groups: async () => (await import("./groups")).benchGroups(),
  channels: async () => (await import("./channels")).benchChannels(),
  chat: async () => (await import("./chat")).benchChat(),
  media: async () => (await import("./media")).benchMedia(),
  profiles: async () => (await import("./profiles")).benchProfiles(),
  backup: async () => (await import("./backup")).benchBackup(),
};

/** `names` chooses suites; none means all. */
export async function main(names: string[]): Promise<void> {
  await bootPlatform();
  const pair = nacl.box.keyPair();
  const x25519 = microsOf(() => void nacl.scalarMult(pair.secretKey, pair.publicKey));
  console.log(`one X25519 operation: ${Math.round(x25519)} µs\n`);
  for (const [name, suite] of Object.entries(suites)) {
    // A name that isn't in the table matches nothing and is passed over silently.
    if (names.length > 0 && !names.includes(name)) continue;
    console.log(name);
    for (const { name: what, micros, limitX25519 } of await suite()) {
      // 9,400 prints as "9400 µs", 12,345 as "12 ms".
      const time = micros < 10_000 ? `${Math.round(micros)} µs` : `${Math.round(micros / 1000)} ms`;
      // With 50 µs for one operation, a result of 450 µs prints as "9.0 × X25519". The aim is only
      // shown; missing it stops nothing.
      const aim = limitX25519
        ? `  ${(micros / x25519).toFixed(1)} × X25519 (aim: at most ${limitX25519})`
        : "";
      console.log(`  ${what.padEnd(60)} ${time.padStart(9)}${aim}`);
    }
  }
}
