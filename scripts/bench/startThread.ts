/*
 * Runs inside the worker as a phone that starts: it loads the core, boots the platform, and then
 * either fills the storage or loads what the chat list shows. Steps run one after another, and
 * each adds its time to a shared list that is posted at the end.
 */
import { parentPort, workerData } from "node:worker_threads";
import type { BenchResult } from "./measure";
import type { StartJob } from "./start";

const { task, startedAt } = workerData as StartJob;
const results: BenchResult[] = [];

async function step<T>(name: string, work: () => Promise<T>): Promise<T> {
  const start = performance.now();
  const result = await work();
  results.push({ name, micros: (performance.now() - start) * 1000 });
  return result;
}

results.push({ name: "starting the thread", micros: (Date.now() - startedAt) * 1000 });
/**
 * Imported here and not at the top, where loading would be over before a clock could run.
 */
const { bootPlatform, withDb, useIdentity, useContacts, useMessages, ...filling } = await step(
  "loading the app's core",
  () => import("./startModules"),
);
await step("booting the platform", bootPlatform);

if (task === "fill") {
  await useIdentity.getState().generate();
  await filling.fillPhone();
} else {
  // Does nothing with the database, so that the cost of opening it doesn't fall on the identity
  // step.
  await step("opening the database", () => withDb(() => {}));
  await step("identity", () => useIdentity.getState().hydrate());
  await step("200 contacts", () => useContacts.getState().hydrate());
  await step("previews, pins and drafts", () => useMessages.getState().loadChatList());
  await step("unread counts", () => useMessages.getState().loadAllUnreads());
  const { contacts } = useContacts.getState();
  const { previews, unreadCounts } = useMessages.getState();
  // Checks that contacts, previews and unread counts each hold 200 entries, since a start that
  // loaded less would seem faster.
  const counts = [contacts, previews, unreadCounts].map((list) => Object.keys(list).length);
  if (counts.some((count) => count !== 200)) throw new Error(`loaded ${counts}, not 200 each`);
}
parentPort?.postMessage(results);
