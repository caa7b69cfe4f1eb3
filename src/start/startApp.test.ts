/*
 * Starts the real app once, in the first test, and then drives it through the identity store and
 * moveApp. The later tests rely on the listeners which that start attached, so they can't run
 * alone.
 */
import { expect, test, vi } from "vitest";
import { loadChatPreviews } from "@/db/local";
import { writtenTime } from "@/i18n/writtenTime";
import { moveApp } from "@/platform/appState/index.node";
import { setFault } from "@/platform/faults";
import { registerForPush } from "@/runtime/services";
import { useIdentity } from "@/store/identity";
import "./hookOwners";
import { startApp } from "./startApp";

// With spy, the real functions still run and their calls are counted.
vi.mock("@/db/local", { spy: true });

test("whoever switches profiles waits for the new one's lists, which are read once", async () => {
  setFault("tor", "absent");
  await startApp();
  await vi.waitFor(() => expect(useIdentity.getState().hydrated).toBe(true));
  await useIdentity.getState().generate();
  const slot = await useIdentity.getState().createSlot();
  // The start and the new profiles may have read lists already; only the reads of the switch are
  // to count.
  vi.mocked(loadChatPreviews).mockClear();
  await useIdentity.getState().switchSlot(slot);
  expect(loadChatPreviews).toHaveBeenCalledTimes(1);
});

test("whoever left before the registration was through is asked for notifications on the return", async () => {
  const ask = vi.fn(async () => {});
  registerForPush.register(ask);
  useIdentity.setState({ publishStatus: "publishing" });
  moveApp("background");
  // This change plans a connect, which asks for push after a short pause, hence the waiting below.
  useIdentity.setState({ publishStatus: "published" });
  await vi.waitFor(() => expect(ask).toHaveBeenCalled()); // in vain: nobody could answer
  ask.mockClear();
  moveApp("active");
  expect(ask).toHaveBeenCalledOnce();
});

test("whoever comes back in another time zone reads the time of the place", () => {
  const hour = () => writtenTime(Date.UTC(2026, 6, 1, 12), { hour: "2-digit", hourCycle: "h23" });
  vi.stubEnv("TZ", "Europe/Berlin");
  moveApp("background");
  moveApp("active");
  expect(hour()).toBe("14");
  vi.stubEnv("TZ", "Africa/Tunis"); // the same in winter
  moveApp("background");
  moveApp("active");
  // Noon UTC in July is 14 in Berlin (UTC+2) and 13 in Tunis (UTC+1).
  expect(hour()).toBe("13");
  vi.unstubAllEnvs();
});
