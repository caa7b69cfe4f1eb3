import { expect, test, vi } from "vitest";
import { backgroundTasks } from "@/platform/backgroundTasks";
import { allowNotifications } from "@/platform/notifications/index.node";
import { registerForPush } from "./registration";

test("once the user allows notifications, the system is told what to start for them", async () => {
  const register = vi.spyOn(backgroundTasks, "runOnNotifications");
  allowNotifications(false);
  await registerForPush();
  expect(register).not.toHaveBeenCalled();
  allowNotifications(true);
  await Promise.all([registerForPush(), registerForPush()]);
  await registerForPush();
  expect(register).toHaveBeenCalledExactlyOnceWith("orvel.bg-notification");
});
