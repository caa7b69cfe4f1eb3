import { bundleForThread } from "./bundle";

/** Before the run: what the app does off its main thread (`@/platform/heavy`). */
export default async function setup(): Promise<() => void> {
  const { file, remove } = await bundleForThread("src/platform/heavy/worker.node.ts");
  process.env.HEAVY_BUNDLE = file;
  return remove;
}
