/** There was no way to the relay: nothing has left this phone. */
export class NotReachedError extends Error {}
