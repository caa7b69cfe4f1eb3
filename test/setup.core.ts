import { afterEach } from "vitest";
import { bootPlatform } from "@/platform/boot";
import { locksInUse } from "@/utils/inTurn";

await bootPlatform();

/** All that shows of a lock that is taken inside itself, or against the order, is a test without an end. */
afterEach(({ task }) => {
  const isHung = task.result?.errors?.some(({ message }) => message.includes("timed out in"));
  if (isHung) console.error("Locks in use:", locksInUse());
});
