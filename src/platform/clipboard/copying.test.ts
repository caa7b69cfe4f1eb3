/*
 * Checks the wipe that follows a copied secret, with fake timers and a fake clipboard. The pending
 * wipe is state of the copying module and outlives a test, so all timers are run at the end of
 * each, before the real ones return.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { GUARD } from "@/utils/textGuard";
import { lookAtClock } from "../time/timers";
import { clipboard } from "./";
import { CLIPBOARD_CLEAR_MS, copyPublicText, copySensitiveText } from "./copying";

vi.mock("./", () => ({
  clipboard: {
    write: vi.fn(async () => {}),
    clear: vi.fn(async () => {}),
    emptyOwn: vi.fn(async () => {}),
  },
}));

const write = vi.mocked(clipboard.write);
const clear = vi.mocked(clipboard.clear);

beforeEach(() => {
  vi.useFakeTimers();
  write.mockClear();
  clear.mockClear();
});
afterEach(() => {
  vi.runAllTimers();
  vi.useRealTimers();
});

test("the clipboard is wiped a minute after the latest secret", async () => {
  await copySensitiveText("one");
  vi.advanceTimersByTime(40_000);
  await copySensitiveText("two");
  expect(write).toHaveBeenLastCalledWith("two", { sensitive: true });
  // The copy at 40 s has moved the wipe from 60 s to 100 s. This stops 1 ms short of that, well
  // past the time at which the first wipe would have come.
  vi.advanceTimersByTime(CLIPBOARD_CLEAR_MS - 1);
  expect(clear).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(clear).toHaveBeenCalledOnce();
});

test("a text that looks like one of the app's own messages is copied as it was typed", async () => {
  await copySensitiveText(`${GUARD}[file: read this]`);
  expect(write).toHaveBeenCalledWith("[file: read this]", { sensitive: true });
});

test("a wipe that comes late takes nothing from other apps", async () => {
  await copySensitiveText("secret");
  // Moves the clock but fires no timer. The wipe then runs 1,000 ms after its time, which is no
  // longer less than IN_TIME_MS, so it takes emptyOwn.
  vi.setSystemTime(Date.now() + CLIPBOARD_CLEAR_MS + 1_000);
  lookAtClock();
  expect(clear).not.toHaveBeenCalled();
  expect(clipboard.emptyOwn).toHaveBeenCalledTimes(1);
});

test("a public text stays", async () => {
  await copySensitiveText("secret");
  await copyPublicText("public");
  vi.advanceTimersByTime(CLIPBOARD_CLEAR_MS);
  expect(write).toHaveBeenLastCalledWith("public");
  expect(clear).not.toHaveBeenCalled();
});

test("a copy that fails leaves the wiping of the earlier secret", async () => {
  await copySensitiveText("secret");
  // The write fails before cancelClear is reached, so the timer of the first secret still runs.
  write.mockRejectedValueOnce(new Error("no clipboard"));
  await expect(copySensitiveText("other")).rejects.toThrow("no clipboard");
  vi.advanceTimersByTime(CLIPBOARD_CLEAR_MS);
  expect(clear).toHaveBeenCalledOnce();
});
