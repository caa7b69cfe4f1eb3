import "./hookOwners";
import { finishInterruptedWipe } from "@/db/local";
import { applyActiveLocale } from "@/i18n";
import { bootPlatform } from "@/platform/boot";
import { claimPhone } from "@/platform/singleTab";
import { startForTask } from "@/runtime/services";
import { startApp, storageState } from "./startApp";

/**
 * "elsewhere": another tab has this phone open. "locked": the database doesn't open with the
 * stored key. "failed": the platform lacks what the app needs.
 */
export type StartState = "ready" | "elsewhere" | "locked" | "failed";

let booted: Promise<StartState> | null = null;

/**
 * From the launch to the first screen, which a process that was started in the background never
 * draws. Runs once, however often it is called, unless it fails. Never throws.
 */
export function boot(): Promise<StartState> {
  booted ??= bootOnce().then((state) => {
    if (state === "failed") booted = null;
    return state;
  });
  // A window that is made anew asks again, and meanwhile the user may have started over.
  return booted.then((state) => (state === "locked" ? storageState() : state));
}

async function bootOnce(): Promise<StartState> {
  // Also for the words of a start that fails.
  const [state] = await Promise.all([startPhone(), applyActiveLocale().catch(() => {})]);
  return state;
}

async function startPhone(): Promise<StartState> {
  try {
    await bootPlatform();
    if (!(await claimPhone())) return "elsewhere";
    // Before anything of the wiped profiles is read. What fails here is tried again before a database opens.
    await finishInterruptedWipe().catch(() => {});
    return await startApp();
  } catch {
    return "failed";
  }
}

startForTask.register(async () => (await boot()) === "ready");
