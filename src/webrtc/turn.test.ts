/*
 * Checks that `fetchTurnConfig` falls back on credentials it already has when the relay doesn't
 * answer in time.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { relayFetch } from "@/net/relayFetch";
import { useIdentity } from "@/store/identity";
import { fetchTurnConfig, renewTurnConfig } from "./turn";

vi.mock("@/net/relayFetch", () => ({ relayFetch: vi.fn() }));

afterEach(() => void vi.useRealTimers());

test("a relay that is slow after a login holds up no call whose credentials are known", async () => {
  await vault.unlock("self");
  const identity = createIdentity("self");
  useIdentity.setState({ identity });
  const text = async () => JSON.stringify({ username: "anna", credential: "secret" });
  const answer = { ok: true, status: 200, text } as Awaited<ReturnType<typeof relayFetch>>;
  vi.mocked(relayFetch).mockResolvedValueOnce(answer);
  // Fills the cache while the relay still answers; without this entry there would be nothing to
  // fall back on.
  const known = await fetchTurnConfig(identity.orvelId);

  vi.useFakeTimers();
  vi.mocked(relayFetch).mockReturnValue(new Promise(() => {})); // as over Tor, for 25 s
  // Marks the entry as doubtful and starts a request that never ends. The fetch below joins that
  // same run, so only its own limit of three seconds can free it.
  void renewTurnConfig(identity.orvelId, true);
  const fetched = vi.fn();
  void fetchTurnConfig(identity.orvelId).then(fetched);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(fetched).toHaveBeenCalledExactlyOnceWith(known);
});
