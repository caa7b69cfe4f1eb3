import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import type { themedAlert } from "@/components/themedAlert";
import type { isPicking, withPickingGuard } from "@/platform/pickers/picking";
import type { useIdentity } from "@/store/identity";
import type { makePanicLink, panicLinkOf, readPanicConfig } from "@/store/lock/panicConfig";
import type { usePreferences } from "@/store/preferences";
import { toB64 } from "@/utils/encoding";
import { until } from "../phones/until";
import { expo } from "./expo";
import type { AndroidApp } from "./phone";
import { shows, startOnline, takeIdentity } from "./started";

/** What the Android app's window shows, and what it has to be told when Android makes it anew. */

/** What the phone knows of the window that is open. */
const window = { isSecure: false, link: null as string | null };
let hidesOnPause = false;
let protecting = Promise.resolve();
/** What could be read each time when the phone showed again what it had hidden. */
const shown: string[][] = [];

let app: AndroidApp;

beforeAll(async () => {
  Object.assign(expo.modules.ExpoScreenCapture as object, {
    async preventScreenCapture() {
      await protecting;
      window.isSecure = true;
    },
    async allowScreenCapture() {
      window.isSecure = false;
    },
  });
  Object.assign(expo.modules.OrvelWindowContent as object, {
    async hideOnPause(isOn: boolean) {
      hidesOnPause = isOn;
    },
    async show() {
      shown.push(app.texts());
      if (shown.length === 1) throw new Error("not yet");
    },
  });
  app = await startOnline();
  Object.assign(app.modules.IntentAndroid as object, { getInitialURL: async () => window.link });
  await takeIdentity(app);
});

/** More than a window needs. */
const DRAWN_MS = 100;
const FIRST_PAGE = "Your first conversation starts with a shared key.";
const move = (to: "active" | "background") => app.emit("appStateDidChange", { app_state: to });

test("a window that Android makes anew is as protected as the last", async () => {
  await until(() => window.isSecure);
  move("background");
  window.isSecure = false;
  app.openWindow(11);
  move("active");
  app.closeWindow(1);
  await until(() => window.isSecure);
  await shows(app, FIRST_PAGE);
  expect(app.texts().filter((text) => text === FIRST_PAGE)).toHaveLength(1);
});

test("whoever returns to an app without a lock finds what was open, and no cover", async () => {
  move("background");
  await pause(DRAWN_MS);
  expect(app.texts()).toContain(FIRST_PAGE);
  expect(app.texts()).not.toContain("CORVANE SECURE SESSION");
  move("active");
});

test("a dialog that is open keeps its window: a new one would lie over the lock", async () => {
  const animations = () => app.views("ModalHostView").map(({ animationType }) => animationType);
  app.inApp<typeof themedAlert>("themedAlert")("A question");
  await shows(app, "A question");
  app.emit("reduceMotionDidChange", true);
  await pause(DRAWN_MS);
  expect(animations()).toEqual(["fade"]);
  app.press("OK");
  await until(() => animations().length === 0);
  app.emit("reduceMotionDidChange", false);
});

test("what was open shows again once the app has decided whether it locks", async () => {
  const preferences = app.inApp<typeof usePreferences>("usePreferences").getState();
  await preferences.set("appLockEnabled", true);
  await until(() => hidesOnPause);
  const leaveAndReturn = async () => {
    shown.length = 0;
    move("background");
    move("active");
    await until(() => shown.length > 1); // also where the phone fails at first
    return new Set(shown.map((texts) => texts.includes("Enter your PIN"))); // a late try may be among them
  };
  const pick = app.inApp<typeof withPickingGuard>("withPickingGuard");
  expect(await pick(leaveAndReturn)).toEqual(new Set([false]));
  await until(() => !app.inApp<typeof isPicking>("isPicking")());
  expect(await leaveAndReturn()).toEqual(new Set([true]));
});

test("a window is protected before the lock, which has one of its own, opens in it", async () => {
  let protect = () => {};
  protecting = new Promise((resolve) => {
    protect = resolve;
  });
  move("background");
  app.closeWindow(11);
  app.openWindow(12);
  move("active");
  await pause(DRAWN_MS);
  expect(app.texts()).not.toContain("Enter your PIN");
  protect();
  await shows(app, "Enter your PIN");
});

test("no link opens the lock while the app runs", async () => {
  const orvelId = app.inApp<typeof useIdentity>("useIdentity").getState().identity?.orvelId;
  const key = encodeURIComponent(toB64(new Uint8Array(32)));
  const links = [
    `group/v1/group_0/Friends/${orvelId}`,
    `v1/${orvelId}/${key}`,
    "panic?token=a&sig=b",
  ];
  for (const link of links) {
    app.emit("url", { url: `corvane://${link}` });
    await pause(DRAWN_MS);
    expect(app.texts()).toContain("Enter your PIN");
  }
  await app.inApp<typeof usePreferences>("usePreferences").getState().set("appLockEnabled", false);
  await until(() => !hidesOnPause);
});

test("a link opens the app again after its window was closed", async () => {
  await app.inApp<typeof makePanicLink>("makePanicLink")();
  const config = await app.inApp<typeof readPanicConfig>("readPanicConfig")();
  move("background");
  app.closeWindow(12);
  window.link = app.inApp<typeof panicLinkOf>("panicLinkOf")(config);
  app.openWindow(21);
  move("active");
  await shows(app, "Generate my identity");
  expect(app.errors).toEqual([]);
});

test("a question that has gone with its window keeps the phone from no other one", async () => {
  let beginnings = 0;
  Object.assign(expo, { reloadAppAsync: async () => void beginnings++ });
  const ask = app.inApp<typeof withPickingGuard>("withPickingGuard");
  void ask(() => new Promise(() => {}));
  move("background");
  app.closeWindow(21);
  app.openWindow(22);
  move("active");
  await until(() => beginnings === 1);
  await shows(app, "Generate my identity");
});

test("Android's own buttons, and those around dialogs, suit the palette and not the phone", async () => {
  const appearances: string[] = [];
  Object.assign(app.modules.Appearance as object, {
    setColorScheme: (appearance: string) => void appearances.push(appearance),
  });
  app.closeWindow(22);
  app.openWindow(31); // on a phone that is light
  await until(() => appearances.length > 0);
  await app.inApp<typeof usePreferences>("usePreferences").getState().set("themeAutoMode", true);
  app.closeWindow(31);
  app.openWindow(32);
  await until(() => appearances.length > 1);
  expect(appearances).toEqual(["dark", "unspecified"]);
});

test("with another icon Android hears of no palette: it would make the window anew without end", async () => {
  const icons = expo.modules.ExpoAlternateAppIcons as { getAppIconName: () => string | null };
  let windows = 33;
  Object.assign(app.modules.Appearance as object, {
    // The window's class is switched off, so that Android can't see that it copes with the change.
    setColorScheme() {
      if (icons.getAppIconName() === null || windows > 40) return;
      app.closeWindow(windows++);
      app.openWindow(windows);
    },
  });
  icons.getAppIconName = () => "Calculator";
  app.closeWindow(32);
  app.openWindow(windows);
  await shows(app, "Generate my identity");
  await pause(DRAWN_MS);
  expect(windows).toBe(33);
});
