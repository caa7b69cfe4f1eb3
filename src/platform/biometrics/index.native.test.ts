/*
 * Checks what `ask` does while an earlier question is still open, on a fake package that counts
 * the questions it really put. The clock is faked too, so that a second question can fall within
 * the double-tap time or after it.
 */
import { beforeEach, expect, test, vi } from "vitest";

/** The package: one question at a time, and one that goes with its window stays open for good. */
const phone = vi.hoisted(() => {
  const phone = {
    asked: 0,
    open: null as ((result: object) => void) | null,
    answer(result: object) {
      phone.open?.(result);
      phone.open = null;
    },
    async authenticateAsync(): Promise<object> {
      if (phone.open) return { success: false, error: "app_cancel" };
      phone.asked++;
      return new Promise((resolve) => {
        phone.open = resolve;
      });
    },
    cancelAuthenticate: async () => phone.answer({ success: false, error: "user_cancel" }),
  };
  return phone;
});
vi.mock("expo-local-authentication", () => phone);
const { biometrics } = await import("./index.native");

const ask = () => biometrics.ask("Unlock", "Use PIN");

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["performance"] });
  return () => vi.useRealTimers();
});

test("a question that went with its window keeps nobody from a new one", async () => {
  const lost = ask();
  vi.advanceTimersByTime(5_000);
  const next = ask();
  // 5,000 ms lie beyond the 1,000 ms of a double tap, so the old question is cancelled, which its
  // caller sees as a fallback, and the new one is put.
  expect(await lost).toBe("fallback");
  await vi.waitFor(() => expect(phone.asked).toBe(2));
  phone.answer({ success: true });
  expect(await next).toBe("ok");
});

test("a double tap doesn't take the question away", async () => {
  vi.advanceTimersByTime(5_000);
  const first = ask();
  vi.advanceTimersByTime(200);
  // 200 ms are within the double-tap time, so the refusal itself is returned and the first
  // question stays open.
  expect(await ask()).toBe("fallback");
  phone.answer({ success: true });
  expect(await first).toBe("ok");
});
