import { endStarted } from "../../test/phones/started";
import bundleHeavyWork from "../../test/setup.heavy";
import bundlePhones from "../../test/setup.phones";
import type { BenchResult } from "./measure";

/** For what is measured with whole phones. All that it starts ends with it. */
export async function onPhones(measure: () => Promise<BenchResult[]>): Promise<BenchResult[]> {
  const removals = [await bundleHeavyWork(), await bundlePhones()];
  try {
    return await measure();
  } finally {
    await endStarted();
    for (const remove of removals) remove();
  }
}
