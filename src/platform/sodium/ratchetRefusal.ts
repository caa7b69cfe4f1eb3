/** Ends a ratchet step with one of the module's codes; nothing of the step is kept. */
export class RatchetRefusal extends Error {
  constructor(readonly code: number) {
    super(`ratchet refused (${code})`);
  }
}
