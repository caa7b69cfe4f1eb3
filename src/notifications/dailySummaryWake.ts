import { backgroundTasks } from "@/platform/backgroundTasks";
import { startForTask } from "@/runtime/services";
import { loadProfileStores } from "@/store/identity/profileStores";
import { runDailySummary } from "./dailySummary";
import { DAILY_SUMMARY_TASK } from "./dailySummaryTask";
import { loadedIdentity } from "./loadedIdentity";

/** Also while the app is closed. */
backgroundTasks.define(DAILY_SUMMARY_TASK, async () => {
  if (!(await startForTask()) || !(await loadedIdentity())) return;
  await loadProfileStores(); // the names of the chats
  await runDailySummary();
});
