import { expect, test, vi } from "vitest";
import { loadChatPreviews } from "@/db/local";
import { setFault } from "@/platform/faults";
import { useIdentity } from "@/store/identity";
import "./hookOwners";
import { startApp } from "./startApp";

vi.mock("@/db/local", { spy: true });

test("whoever switches profiles waits for the new one's lists, which are read once", async () => {
  setFault("tor", "absent");
  await startApp();
  await vi.waitFor(() => expect(useIdentity.getState().hydrated).toBe(true));
  await useIdentity.getState().generate();
  const slot = await useIdentity.getState().createSlot();
  vi.mocked(loadChatPreviews).mockClear();
  await useIdentity.getState().switchSlot(slot);
  expect(loadChatPreviews).toHaveBeenCalledTimes(1);
});
