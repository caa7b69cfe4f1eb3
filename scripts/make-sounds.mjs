// Makes the app's sounds: node scripts/make-sounds.mjs
import { mkdirSync, writeFileSync } from "node:fs";
import { Mp3Encoder } from "@breezystack/lamejs";

const FOLDER = "assets/sounds";
const RATE = 44_100;
const KBPS = 64;
const PEAK = 0.5;
const FRAME = 1152;

const NOTES = { C5: 523.25, D5: 587.33, E5: 659.25, G5: 783.99, A5: 880, C6: 1046.5, E6: 1318.51 };

/** A struck wooden bar: a soft start, a clear fundamental and a short bright overtone. */
const bar = (at, note, loudness = 1, decayS = 0.18) => ({ at, note, loudness, decayS });

const CALL_S = 3;
const CALL = ["C5", "E5", "G5", "C6", "G5", "E6"].map((note, i) => bar(i * 0.18, note, 1, 0.3));
/** Android plays the sound of a notification once: this one lasts as long as a caller waits. */
const RINGS = Array.from({ length: 15 }, (_, i) => i * CALL_S);

/** Seconds, and what is struck when. The two that loop end in their own pause. */
const SOUNDS = {
  msg_sent: { length: 0.25, bars: [bar(0, "E5", 0.5, 0.05), bar(0.05, "A5", 0.6, 0.06)] },
  msg_received: { length: 0.5, bars: [bar(0, "G5", 0.7, 0.1), bar(0.11, "C6", 0.8, 0.12)] },
  call_ringback: { length: 3.5, bars: [bar(0, "D5", 0.5, 0.45), bar(0.4, "D5", 0.4, 0.5)] },
  call_incoming: { length: CALL_S, bars: CALL },
  call_ringing: {
    length: RINGS.length * CALL_S,
    bars: RINGS.flatMap((start) => CALL.map((struck) => ({ ...struck, at: start + struck.at }))),
  },
  call_connected: { length: 0.6, bars: [bar(0, "C5", 0.7), bar(0.1, "G5", 0.8)] },
  call_ended: { length: 0.7, bars: [bar(0, "G5", 0.7), bar(0.13, "C5", 0.7, 0.2)] },
};

function draw({ length, bars }) {
  const samples = new Float64Array(Math.round(length * RATE));
  for (const { at, note, loudness, decayS } of bars) {
    const start = Math.round(at * RATE);
    for (let i = start; i < samples.length; i++) {
      const s = (i - start) / RATE;
      const phase = 2 * Math.PI * NOTES[note] * s;
      const attack = Math.min(1, s / 0.006);
      const tone = Math.sin(phase) + 0.25 * Math.sin(4 * phase) * Math.exp(-s / (decayS / 5));
      samples[i] += loudness * attack * tone * Math.exp(-s / decayS);
    }
  }
  const fade = Math.round(0.02 * RATE);
  for (let i = 1; i <= fade; i++) samples[samples.length - i] *= i / fade;
  return samples;
}

function mp3(samples) {
  const loudest = samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 1);
  const pcm = Int16Array.from(samples, (sample) => (sample / loudest) * PEAK * 32_767);
  const encoder = new Mp3Encoder(1, RATE, KBPS);
  const frames = [];
  for (let i = 0; i < pcm.length; i += FRAME) {
    frames.push(Buffer.from(encoder.encodeBuffer(pcm.subarray(i, i + FRAME))));
  }
  return Buffer.concat([...frames, Buffer.from(encoder.flush())]);
}

mkdirSync(FOLDER, { recursive: true });
for (const [name, sound] of Object.entries(SOUNDS)) {
  writeFileSync(`${FOLDER}/${name}.mp3`, mp3(draw(sound)));
}
