const LEVELS = { debug: 0, info: 1, warn: 2, error: 3, silent: 4 } as const;
type LogLevel = keyof typeof LEVELS;

let level: LogLevel = "silent";

export function setLogLevel(next: LogLevel): void {
  level = next;
}
export const getLogLevel = (): LogLevel => level;

type Log = (...values: unknown[]) => void;
const nothing: Log = () => {};

/** Only errors are ever written, and none as long as the level is "silent". */
export const logger: Record<Exclude<LogLevel, "silent">, Log> = {
  debug: nothing,
  info: nothing,
  warn: nothing,
  error(...values) {
    if (LEVELS.error >= LEVELS[level]) console.error(...values);
  },
};
