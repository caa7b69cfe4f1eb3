import { bundleForThread } from "./bundle";

/** Before the run: the app's core, which each phone runs in a thread of its own. */
export default async function setup(): Promise<() => void> {
  const { file, remove } = await bundleForThread("test/phones/inside.ts");
  process.env.PHONE_BUNDLE = file;
  return remove;
}
