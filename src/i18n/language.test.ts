/*
 * Checks which language the app speaks after a start, after a return to the screen and for texts
 * outside the screens. The start helper stores a choice first and then loads the language module
 * anew, so a test begins with no language chosen in memory. The phone's languages come from a mock
 * that is set back to English before each test, and the storage is the one that belongs to the
 * freshly loaded modules.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { deviceLanguages } from "@/platform/deviceLanguages";
import { pause } from "@/platform/time/pause";

vi.mock("@/platform/deviceLanguages", () => ({ deviceLanguages: vi.fn(() => ["en"]) }));

/** The app when its process has just started, with the choice that an earlier one stored. */
async function start(stored: string | null = null) {
  // Without the reset, the imports below would return the modules of the previous test, with its
  // translator and listeners.
  vi.resetModules();
  const { ss } = await import("@/utils/secureStore");
  if (stored) await ss.set("app_language", stored);
  const { default: translator, ...language } = await import("./index");
  return { translator, ss, ...language };
}

beforeEach(() => {
  vi.mocked(deviceLanguages).mockReturnValue(["en"]);
});

test.each([
  { stored: "it", device: ["es"], spoken: "it" },
  { stored: null, device: ["pt", "es", "it"], spoken: "es" },
  { stored: "IT", device: ["es"], spoken: "es" },
  { stored: "fr", device: ["fr"], spoken: "en" },
])("speaks $spoken with $stored chosen on a phone set to $device", async (given) => {
  vi.mocked(deviceLanguages).mockReturnValue(given.device);
  const app = await start(given.stored);
  expect(await app.resolveActiveLocale()).toBe(given.spoken);
  // Applying only reads: "IT" is not a supported code, so Spanish is spoken, yet "IT" stays stored
  // as it was.
  await app.applyActiveLocale();
  expect(app.translator.language).toBe(given.spoken);
  expect(await app.ss.get("app_language")).toBe(given.stored);
});

test("a changed phone language counts when the app comes back, while none is chosen", async () => {
  const { translator, applyActiveLocale, ss } = await start();
  const { moveApp } = await import("@/platform/appState/index.node");
  const { setFault } = await import("@/platform/faults");
  await applyActiveLocale();
  const comeBack = () => {
    moveApp("background");
    moveApp("active");
  };
  vi.mocked(deviceLanguages).mockReturnValue(["es"]);
  comeBack();
  await vi.waitFor(() => expect(translator.language).toBe("es"));

  await ss.set("app_language", "it");
  comeBack();
  await vi.waitFor(() => expect(translator.language).toBe("it"));

  // The phone still says Spanish here. A failed read has to end the refresh before it falls back
  // to the phone's language.
  setFault("secureStore.getItem", "fail");
  comeBack();
  // Nothing is expected to change, so there is no condition to wait for; the pause gives a wrong
  // switch the time to show.
  await pause(50);
  expect(translator.language).toBe("it");
});

test("texts outside the screens are in the user's language from the first moment", async () => {
  const { tAsync, translator } = await start("it");
  expect(translator.language).toBe("en");
  expect(await tAsync("notif.dailySummaryBody", { count: 1 })).toBe("Hai 1 messaggio non letto.");
  expect(await tAsync("notif.dailySummaryBody", { count: 0 })).toBe("Hai 0 messaggi non letti.");
});

test("a name chosen by somebody else is shown as it is", async () => {
  const { translator } = await start();
  // Holds markup, a nested key, a placeholder and a replacement pattern. The count of 7 is passed
  // so that a second round of filling in would be seen.
  const name = "<b>$t(common.error)</b> {{count}} $&";
  expect(translator.t("blocked.unblockTitle", { name, count: 7 })).toBe(`Unblock ${name}?`);
});

test("an unknown error code shows the caller's text", async () => {
  const { translator } = await start();
  const defaultValue = translator.t("relaySettings.errors.unknown");
  // The key has a colon in it, which must not be taken for the end of a namespace.
  expect(translator.t("relaySettings.errors.http://x", { defaultValue })).toBe(
    "Something went wrong.",
  );
});
