/*
 * Draws the tabs, the routes and a video call one after another in the built app and gathers what
 * goes wrong with each. The tests build on one another: the first takes the identity that
 * fillProfile needs, and the second leaves a video call on screen whose buttons the last one
 * measures. Screens are reached by setting the navigation's state, not by tapping.
 */
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import type { TabId } from "@/components/TabBar";
import type { useNavigation } from "@/shell/navigation";
import type { RouteName } from "@/shell/routes";
import type { SCREENS } from "@/shell/screens";
import type { useCall } from "@/store/call";
import type { useGroupCall } from "@/store/groupCall";
import { WINDOW } from "./fabric";
import type { AndroidApp } from "./phone";
import { fillProfile } from "./profile";
import { shows, startOnline, takeIdentity } from "./started";

/** The Android app's own modules draw everything, over a phone that is faked. */

/** What a screen reads from the database comes after it. */
const SETTLES_MS = 150;

let app: AndroidApp;
beforeAll(async () => {
  app = await startOnline();
});

test("the first run leads to the list of chats", async () => {
  await takeIdentity(app);
  expect(app.errors).toEqual([]);
});

test("every tab and every route is drawn", async () => {
  const routeTo = await fillProfile(app);
  const navigation = app.inApp<typeof useNavigation>("useNavigation");
  // Failures are gathered by name, so one broken screen doesn't hide those after it.
  const failed: Record<string, string[]> = {};
  const draw = async (name: string, place: Partial<ReturnType<typeof navigation.getState>>) => {
    navigation.setState(place);
    await pause(SETTLES_MS);
    // Taking the errors out leaves the array empty, so that the next screen isn't blamed for them.
    const errors = app.errors.splice(0);
    // Compared by identity: the very array that was set must still be there. A screen that closes
    // itself puts another in its place.
    if (navigation.getState().stack !== place.stack) errors.push("it closed by itself");
    if (errors.length > 0) failed[name] = errors;
    // The error page would stay up and cover the screens that follow, so the way back is cleared
    // before drawing is tried again.
    if (app.texts().includes("Something went wrong here.")) {
      navigation.setState({ stack: [] });
      app.press("Retry");
    }
  };

  for (const tab of ["home", "groups", "settings"] satisfies TabId[]) {
    await draw(tab, { tab, stack: [] });
  }
  // The names come from the app's own table, so a new route is drawn here without being added.
  for (const name of Object.keys(app.inApp<typeof SCREENS>("SCREENS")) as RouteName[]) {
    await draw(name, { stack: [routeTo(name)] });
  }
  // Comes after the routes, since a call lies above whatever is open.
  startVideoCall();
  await draw("a video call above them", { stack: [] });
  expect(failed).toEqual({});
  await shows(app, "END CALL");
});

/** Beside each other, a call's five buttons have no room for larger words. */
test.each([
  [1.15, 1],
  [1.5, 1.5],
])(
  "letters that are %s times as large enlarge the words of its buttons by %s",
  async (fontScale, most) => {
    // Serves to find the words among the other texts.
    const LINE_HEIGHT = 13; // that of these words alone
    const words = () => app.views("RCTText").filter(({ lineHeight }) => lineHeight === LINE_HEIGHT);
    const size = { ...WINDOW, fontScale };
    app.emit("didUpdateDimensions", { window: size, screen: size });
    // The set folds equal limits into one, so [1.5] means that all the words share it. Polled,
    // because the change of size has to be drawn first.
    await expect
      .poll(() => [...new Set(words().map((word) => word.maxFontSizeMultiplier))])
      .toEqual([most]);
  },
);

function startVideoCall(): void {
  const call = app.inApp<typeof useCall>("useCall").getState();
  // Comes from the group call that fillProfile began. It serves as both the own and the other
  // side's picture.
  const { localStream } = app.inApp<typeof useGroupCall>("useGroupCall").getState();
  call.startOutgoing("somebody", "call", "video");
  call.setStreams(localStream, localStream);
  call.setStatus("in-call");
}
