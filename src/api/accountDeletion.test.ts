/*
 * Registers and deletes an account on a self-hosted relay whose clock is moved in between, and
 * compares the answers for a clock that is behind, slightly ahead and far ahead.
 */
import { expect, onTestFinished, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { relayNow } from "@/net/relayClock";
import { startNetwork } from "../../relay/network";
import { deleteAccountOnRelay } from "./accountDeletion";
import { ensureRegistered } from "./registration";

const MINUTE_MS = 60_000;

test("a relay with a wrong clock deletes the account, but gets no signature for much later", async () => {
  const network = await startNetwork({ relay: { workBits: 4 } });
  onTestFinished(() => network.stop());
  process.env.GATEWAY = network.addresses[0];
  await vault.unlock("self");
  const identity = createIdentity();
  const { selfHosted } = network;
  const relayBaseUrl = `http://${selfHosted.onion}`;
  const deletionBy = async (aheadMs: number) => {
    await ensureRegistered(identity, { relayBaseUrl });
    selfHosted.jump(aheadMs);
    const { ok, status } = await deleteAccountOnRelay(identity, { relayBaseUrl });
    // Moved back so that the next case registers at the right time again.
    selfHosted.jump(-aheadMs);
    return { ok, status };
  };
  const deleted = { ok: true, status: 200 };
  expect(await deletionBy(-180 * MINUTE_MS)).toEqual(deleted);
  expect(await deletionBy(5 * MINUTE_MS)).toEqual(deleted);
  // 180 minutes ahead is more than the 10 that `deleteAccountOnRelay` signs for, so there is no
  // second request and the first refusal stands.
  expect(await deletionBy(180 * MINUTE_MS)).toEqual({ ok: false, status: 401 });
  expect(Math.abs(relayNow() - Date.now())).toBeLessThan(MINUTE_MS); // other relays have their own
});
