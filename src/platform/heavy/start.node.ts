import { Worker } from "node:worker_threads";
import type { Answer, Request } from "./jobs";

export function start(request: Request, done: (answer: Answer) => void): () => void {
  const worker = new Worker(String(process.env.HEAVY_BUNDLE));
  worker.once("message", done);
  worker.once("error", (error) => done({ error }));
  worker.postMessage(request);
  return () => void worker.terminate();
}
