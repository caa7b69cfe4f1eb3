/** A page that is being reloaded lets go of its claim a moment after the new one asks. */
const PATIENCE_MS = 1_000;

/**
 * False when another tab has this phone open: two would overwrite each other's files. The claim
 * lasts as long as the page.
 */
export const claimPhone = (): Promise<boolean> =>
  new Promise((resolve, reject) => {
    navigator.locks
      .request("corvane-phone", { signal: AbortSignal.timeout(PATIENCE_MS) }, () => {
        resolve(true);
        return new Promise<void>(() => {});
      })
      .catch((error: Error) => {
        if (error.name === "TimeoutError") resolve(false);
        else reject(error);
      });
  });
