import "./hookOwners";
import { finishInterruptedWipe } from "@/db/local";
import { applyActiveLocale } from "@/i18n";
import { bootPlatform } from "@/platform/boot";
import { claimPhone } from "@/platform/singleTab";
import { startApp } from "./startApp";

/**
 * "elsewhere": another tab has this phone open. "locked": the database doesn't open with the
 * stored key. "failed": the platform lacks what the app needs.
 */
export type StartState = "ready" | "elsewhere" | "locked" | "failed";

/** From the launch to the first screen. Never fails. */
export async function boot(): Promise<StartState> {
  try {
    await applyActiveLocale(); // also for the words of a start that fails
    await bootPlatform();
    if (!(await claimPhone())) return "elsewhere";
    // Before anything of the wiped profiles is read. What fails here is tried again before a database opens.
    await finishInterruptedWipe().catch(() => {});
    return await startApp();
  } catch {
    return "failed";
  }
}
