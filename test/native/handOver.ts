type Tell = () => void;

/**
 * What the script is told. It hears of all that has waited in one go, and React Native draws only after
 * it, as in `EventQueueProcessor.cpp`.
 */
export function createHandOver() {
  const waiting: Tell[] = [];
  let isBusy = false;

  function handOn(): void {
    if (!isBusy) for (const tell of waiting.splice(0)) tell();
  }
  /** For what the phone does by itself. */
  function tellLater(tell: Tell): void {
    waiting.push(tell);
    setTimeout(handOn);
  }
  /** For what a person does. */
  function tell(...news: Tell[]): void {
    waiting.push(...news);
    handOn();
  }
  /** Touches and letters in `work` wait. */
  function holdBack(work: () => void): void {
    isBusy = true;
    try {
      work();
    } finally {
      isBusy = false;
      setTimeout(handOn);
    }
  }
  /** What is done in `work` waits until the script, which is at something else, has time for it. */
  function whileBusy(forMs: number, work: () => void): void {
    holdBack(work);
    const end = performance.now() + forMs;
    while (performance.now() < end); // no timer runs meanwhile
    handOn();
  }
  return { tell, tellLater, whileBusy, holdBack };
}

export type HandOver = ReturnType<typeof createHandOver>;
