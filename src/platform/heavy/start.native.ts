import type { Answer, Request } from "./jobs";

/** Android has no workers: there the crypto module leaves the app's thread by itself. */
export function start(_request: Request, _done: (answer: Answer) => void): () => void {
  throw new Error("there are no workers on this platform");
}
