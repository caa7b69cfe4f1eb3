import { backgroundTasks } from "@/platform/backgroundTasks";
import { boot } from "@/start/boot";
import { loadProfileStores } from "@/store/identity/profileStores";
import { runDailySummary } from "./dailySummary";
import { DAILY_SUMMARY_TASK } from "./dailySummaryTask";
import { loadedIdentity } from "./loadedIdentity";

/** Also while the app is closed. */
backgroundTasks.define(DAILY_SUMMARY_TASK, async () => {
  if ((await boot()) !== "ready" || !(await loadedIdentity())) return;
  await loadProfileStores(); // the names of the chats
  await runDailySummary();
});
