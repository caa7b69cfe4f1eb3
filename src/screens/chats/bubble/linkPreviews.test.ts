/*
 * Lets two cards ask for the same link while the relay takes a minute to answer. Both must get the
 * one answer, which is then kept for later.
 */
import { afterEach, expect, test, vi } from "vitest";
import { type RelayResponse, relayFetch } from "@/net/relayFetch";
import { fetchLinkPreview, linkPreviewOf } from "./linkPreviews";

vi.mock("@/net/relayFetch", { spy: true });
afterEach(() => vi.useRealTimers());

test("a preview that takes long is shown when it comes, and asked for once", async () => {
  vi.useFakeTimers();
  const answer = { ok: true, json: async () => ({ title: "Tides" }) } as RelayResponse;
  vi.mocked(relayFetch).mockImplementation(
    () => new Promise((resolve) => setTimeout(() => resolve(answer), 60_000)),
  );
  const url = "https://a.example/tides";
  const cards = Promise.all([fetchLinkPreview(url), fetchLinkPreview(url)]);
  // One second before the answer the preview is still undefined, which means unknown; null would
  // mean there is none.
  await vi.advanceTimersByTimeAsync(59_000);
  expect(linkPreviewOf(url)).toBeUndefined();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await cards).toMatchObject([{ title: "Tides" }, { title: "Tides" }]);
  expect(linkPreviewOf(url)).toMatchObject({ title: "Tides" });
  expect(relayFetch).toHaveBeenCalledOnce();
});
