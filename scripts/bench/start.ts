/*
 * Measures a cold start by running the app's core in a new worker thread for each round. The first
 * thread fills a temporary folder, and the later ones start from what it left there. Each thread
 * sends its list of timed steps back in a single message and is then ended. Figures for the start
 * in a browser page are added at the end.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { bundleForThread } from "../../test/bundle";
import type { BenchResult } from "./measure";
import { benchStartPage } from "./startPage";

/** What the thread of the phone is to do, and when it was started. */
export interface StartJob {
  task: "fill" | "start";
  /**
   * From `Date.now()`, since `performance.now()` counts from a different moment in each thread.
   */
  startedAt: number;
}

const ROUNDS = 5;

async function runPhone(file: string, folder: string, task: StartJob["task"]) {
  const workerData: StartJob = { task, startedAt: Date.now() };
  const worker = new Worker(file, {
    workerData,
    env: { ...process.env, PHONE_FOLDER: folder, GATEWAY: "http://127.0.0.1:9" },
  });
  // `once` also rejects when the worker throws, so a failed start ends the benchmark instead of
  // hanging it.
  const [results] = (await once(worker, "message")) as [BenchResult[]];
  await worker.terminate();
  return results;
}

const total = (results: readonly BenchResult[]): number =>
  results.reduce((sum, { micros }) => sum + micros, 0);

/** A phone with 200 contacts and 100,000 messages, from its start to the chat list. */
export async function benchStart(): Promise<BenchResult[]> {
  const folder = mkdtempSync(join(tmpdir(), "corvane-start-"));
  const { file, remove } = await bundleForThread("scripts/bench/startThread.ts");
  try {
    await runPhone(file, folder, "fill");
    const runs: BenchResult[][] = [];
    for (let i = 0; i < ROUNDS; i++) runs.push(await runPhone(file, folder, "start"));
    runs.sort((a, b) => total(a) - total(b));
    // The third of five runs by total time is reported whole. Its steps therefore add up to "all
    // of it", which medians taken step by step might not.
    const median = runs[Math.floor(ROUNDS / 2)] ?? [];
    const all = { name: "all of it", micros: total(median) };
    return [...median, all, ...(await benchStartPage())];
  } finally {
    remove();
    rmSync(folder, { recursive: true, force: true });
  }
}
