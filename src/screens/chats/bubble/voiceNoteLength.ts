type Translate = (key: string, options?: { count: number }) => string;

export const secondsOf = ({ body }: { body: string }): number =>
  Number(/\[audio:(\d+)s/.exec(body)?.[1] ?? 0);

/** As a screen reader says it, such as "1 minute 5 seconds". It would take "01:05" for the time of day. */
export function spokenLength(totalSeconds: number, translate: Translate): string {
  const minutes = Math.floor(totalSeconds / 60);
  const seconds = totalSeconds % 60;
  return [
    minutes > 0 && translate("lockSetup.minutes", { count: minutes }),
    seconds > 0 && translate("player.seconds", { count: seconds }),
  ]
    .filter(Boolean)
    .join(" ");
}
