/** There is none, or the user has refused it. The microphone isn't to blame. */
export class NoCameraError extends Error {}
