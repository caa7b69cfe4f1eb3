/*
 * Sets off the app's notifications in all supported languages and checks that the texts handed to
 * the phone are in the chosen one. The native modules are replaced by functions that put their
 * texts into one shared list. For each notification the list is emptied, the notification is set
 * off, and what has arrived goes to the word finder. This is repeated for two app icons, and with
 * the preview off and on.
 */
import { beforeAll, expect, test, vi } from "vitest";
import type { syncCallWakeLabels } from "@/calls/wakeService";
import type { runDailySummary } from "@/notifications/dailySummary";
import type {
  showGroupCallChannelNotification,
  showIncomingCallNotification,
  showMissedCallNotification,
} from "@/notifications/push/calls";
import type { showChannelPostNotification } from "@/notifications/push/channelPosts";
import type { showIncomingNotifications } from "@/notifications/push/messages";
import type { showCriticalSecurityNotification } from "@/notifications/push/security";
import type { useAppVersion } from "@/store/appVersion";
import type { usePreferences } from "@/store/preferences";
import { SUPPORTED_LOCALES } from "@/types/locale";
import type { ss } from "@/utils/secureStore";
import { until } from "../phones/until";
import { expo } from "./expo";
import { createWordFinder } from "./foreignWords";
import type { AndroidApp } from "./phone";
import { fillProfile } from "./profile";
import { startOnline, takeIdentity } from "./started";

/** What the phone is told to show. */
const shown: string[] = [];
/**
 * Fields that a notification or button leaves out arrive as undefined and are dropped, so the list
 * holds nothing but texts.
 */
const take = (...texts: unknown[]): void => {
  shown.push(...texts.filter((text) => typeof text === "string"));
};

/**
 * The fields with words from what the notification, channel and category functions are given. All
 * are optional, since each of these has only some of them.
 */
interface Named {
  title?: string;
  body?: string;
  name?: string;
  buttonTitle?: string;
  textInput?: { placeholder: string; submitButtonTitle: string };
}

/**
 * Read anew at each call of getAppIconName, so setting it is enough to change the icon that the
 * app believes it has.
 */
let disguise: string | null = null;

Object.assign(expo.modules.ExpoNotificationScheduler as object, {
  scheduleNotificationAsync: async (_: string, { title, body }: Named) => take(title, body),
});
Object.assign(expo.modules.ExpoNotificationChannelManager as object, {
  setNotificationChannelAsync: async (_: string, { name }: Named) => take(name),
});
Object.assign(expo.modules.ExpoNotificationCategoriesModule as object, {
  async setNotificationCategoryAsync(_: string, buttons: readonly Named[]) {
    // A button may also open a field for an answer, whose hint and send button are words to check
    // as well.
    for (const { buttonTitle, textInput } of buttons) {
      take(buttonTitle, textInput?.placeholder, textInput?.submitButtonTitle);
    }
  },
});
Object.assign(expo.modules.OrvelWakeService as object, {
  setLabels: async (...texts: string[]) => take(...texts),
});
Object.assign(expo.modules.ExpoAlternateAppIcons as object, { getAppIconName: () => disguise });

let app: AndroidApp;
beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
  await fillProfile(app);
});

/**
 * Besides plain text, bodies in the app's own notation, which a notification has to put into
 * words.
 */
const TEXTS = ["Hello", "[audio:3s]", "[call:declined:video:0s]", "[group_invite:group_abcdefghi]"];

test("every notification, its buttons and its kind's name are in the chosen language", async () => {
  const finder = createWordFinder(app);
  // The names and the message stay the same in every language.
  finder.know("Ben Chess News Hello", []);
  app.emit("appStateDidChange", { app_state: "background" }); // on screen much of it stays away
  // Set before the loop, because the day's summary is among the notifications of each round.
  vi.stubEnv("TZ", eveningZone());
  const { set } = app.inApp<typeof usePreferences>("usePreferences").getState();

  await set("notifSummary", true);

  const found: Record<string, readonly string[]> = {};
  for (const language of SUPPORTED_LOCALES) {
    const check = async (name: string, notify: () => unknown) => {
      // Emptied in place, as take goes on adding to this same array.
      shown.length = 0;
      await notify();
      // Some calls return before their text has reached the phone. This also asks that each of
      // them shows something at all.
      await until(() => shown.length > 0);
      const foreign = finder.foreignOf(shown);
      if (foreign.length > 0) found[`${name}, in ${language}`] = foreign;
    };
    // The change of language must itself hand over the channels and buttons again, under their new
    // names.
    await check("names and buttons", () => finder.speak(language));
    for (const icon of [null, "Calculator"]) {
      disguise = icon;
      // With the two icons this makes four rounds for each language, as a hidden preview or
      // another icon may call for other words.
      for (const notifPreview of [false, true]) {
        await set("notifPreview", notifPreview);
        // Gives texts such as "ennull" and "enCalculator", which serve as the version that was
        // last announced.
        for (const [name, notify] of Object.entries(notifications(language + icon))) {
          await check(name, notify);
        }
      }
    }
  }
  expect(found).toEqual({});
});

const id = "ABC-DEFG-HJKM";

/**
 * Gives functions by name and shows nothing until one is called. The names turn up in the list of
 * failures.
 */
function notifications(version: string | null): Record<string, () => unknown> {
  const { inApp } = app;
  // With a group the same message is announced as one from that group, without it as one from Ben.
  const message = (text: string, group?: { id: string; name: string }) =>
    inApp<typeof showIncomingNotifications>("showIncomingNotifications")(
      id,
      "Ben",
      [{ text, message: { id: "message" } }],
      group,
    );
  const call = inApp<typeof showIncomingCallNotification>("showIncomingCallNotification");
  const security = inApp<typeof showCriticalSecurityNotification>(
    "showCriticalSecurityNotification",
  );
  return {
    ...Object.fromEntries(TEXTS.map((text) => [text, () => message(text)])),
    "a group's message": () => message("Hello", { id: "group_abcdefghi", name: "Chess" }),
    "a call": () => call(id, "Ben", false, "call"),
    "a video call": () => call(id, "Ben", true, "call"),
    "a missed call": () =>
      inApp<typeof showMissedCallNotification>("showMissedCallNotification")(id, "Ben", "call"),
    "a group's call": () =>
      inApp<typeof showGroupCallChannelNotification>("showGroupCallChannelNotification")(
        "group_abcdefghi",
        "Chess",
        "call",
      ),
    "a post": () =>
      inApp<typeof showChannelPostNotification>("showChannelPostNotification")(
        "a",
        "News",
        "Hello",
      ),
    "a changed key": () => security("key_changed"),
    "a revoked session": () => security("session_revoked"),
    "a coming wipe": () => security("auto_wipe"),
    "the wait for calls": () => inApp<typeof syncCallWakeLabels>("syncCallWakeLabels")(),
    async "the day's summary"() {
      // Forgets the last summary, or those after the first could be held back as already given.
      await inApp<typeof ss>("ss").delete("lastDailySummary");
      await inApp<typeof runDailySummary>("runDailySummary")();
    },
    "an update"() {
      const { applyAdvertisement } = inApp<typeof useAppVersion>("useAppVersion").getState();
      // Anything but 99.0.0 will do here: the app then takes the version below for one that it
      // hasn't announced yet.
      inApp<typeof useAppVersion>("useAppVersion").setState({ notifiedFor: version });
      applyAdvertisement({ latestVersion: "99.0.0" });
    },
  };
}

/** Where it is late enough for the day's summary. */
function eveningZone(): string {
  const hoursOn = 21 - new Date().getUTCHours();
  // The signs in these zone names are reversed: Etc/GMT-6 is six hours ahead of UTC. At 15 UTC
  // hoursOn is 6, and in that zone it is 21. At 3 UTC it is 18, more than 12, so Etc/GMT+6 is
  // taken, where it is 21 of the day before.
  return `Etc/GMT${hoursOn > 12 ? `+${24 - hoursOn}` : `-${hoursOn}`}`;
}
