/** After how long messages can disappear. The names are those of the texts. */
export const TIMERS = [
  { name: "off", seconds: 0 },
  { name: "30s", seconds: 30 },
  { name: "5m", seconds: 300 },
  { name: "1h", seconds: 3_600 },
  { name: "1d", seconds: 86_400 },
  { name: "7d", seconds: 604_800 },
  { name: "30d", seconds: 2_592_000 },
] as const;

export type Timer = (typeof TIMERS)[number];

const [OFF] = TIMERS;

export const timerOf = (seconds: number): Timer =>
  TIMERS.find((timer) => timer.seconds === seconds) ?? OFF;

/** The key of its text. */
export const labelOf = ({ name }: Timer): string => `ephemeral.${name}Label`;
