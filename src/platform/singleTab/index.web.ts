/** A page that is being reloaded lets go of its claim a moment after the new one asks. */
const PATIENCE_MS = 1_000;

/**
 * False when another tab has this phone open: two would overwrite each other's files. The claim
 * lasts as long as the page.
 */
export const claimPhone = (): Promise<boolean> =>
  new Promise((resolve, reject) => {
    const { locks } = navigator;
    const claim = new AbortController();
    const giveUp = () => {
      resolve(false);
      claim.abort();
    };
    locks
      .request("corvane-phone", { signal: claim.signal }, () => {
        resolve(true);
        return new Promise<void>(() => {});
      })
      .catch(reject);
    // A busy page may not have read yet that the claim is its own. The browser answers in order.
    setTimeout(() => void locks.query().then(giveUp, giveUp), PATIENCE_MS);
  });
