/*
 * Checks that the downgrade count survives failed reads, simultaneous cases, a reset and
 * unreadable stored data.
 */
import { afterEach, expect, test } from "vitest";
import { setFault } from "@/platform/faults";
import { ss } from "@/utils/secureStore";
import { useSecurityDiagnostics } from "./securityDiagnostics";

const ITEM = "orvel.secdiag.v1";
const diagnostics = useSecurityDiagnostics.getState;
const storedCount = async () => JSON.parse((await ss.get(ITEM)) ?? "{}").pqDowngradeFallbacks;

// Clears the fault even when a test ends early.
afterEach(() => setFault("secureStore.getItem", null));

test("cases add to the stored count, also after a failed read", async () => {
  await ss.set(ITEM, '{"pqDowngradeFallbacks":4,"lastPqDowngradeAt":1}');
  setFault("secureStore.getItem", "fail");
  await diagnostics().recordPqDowngrade();
  setFault("secureStore.getItem", null);
  // The case during the failed read was left out, so these two make 4 into 6. They take turns;
  // otherwise both could write the same count.
  await Promise.all([diagnostics().recordPqDowngrade(), diagnostics().recordPqDowngrade()]);
  expect(await storedCount()).toBe(6);
  expect(diagnostics()).toMatchObject({ pqDowngradeFallbacks: 6, hydrated: true });

  await diagnostics().reset();
  expect(await ss.get(ITEM)).toBeNull();
  await ss.set(ITEM, "no json");
  await diagnostics().hydrate();
  expect(diagnostics()).toMatchObject({ pqDowngradeFallbacks: 0, lastPqDowngradeAt: null });
});
