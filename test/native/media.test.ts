/*
 * Plays films and opens pictures in a started app, and checks what reaches the native views and
 * how many video players are alive. A fake player class enters itself in a shared list when it is
 * made and leaves it on release, so the list shows which players the app holds. The tests run in
 * order on one app and build on each other: the film, its position and an open viewer are handed
 * on from test to test.
 */
import { beforeAll, expect, test } from "vitest";
import type { createIdentity } from "@/crypto/identity";
import { files } from "@/platform/files";
import { pause } from "@/platform/time/pause";
import type { useNavigation } from "@/shell/navigation";
import type { useContacts } from "@/store/contacts";
import type { useMessages } from "@/store/messages";
import type { Message } from "@/types/message";
import { fromB64 } from "@/utils/encoding";
import { until } from "../phones/until";
import { pictureOf } from "../pictureOf";
import { expo } from "./expo";
import type { AndroidApp } from "./phone";
import { SharedObject } from "./sharedObjects";
import { shows, startOnline, takeIdentity } from "./started";

/** What Android is told of pictures and films. */

/** Each has a decoder, of which phones have few. */
const players: Player[] = [];
class Player extends SharedObject {
  /**
   * Changed by the app alone. The fake doesn't move it, so a number found here is one that the app
   * has set.
   */
  currentTime = 0;
  constructor() {
    super();
    players.push(this);
  }
  pause(): void {}
  replace(): void {}
  replaceAsync(): void {}
  override release(): void {
    players.splice(players.indexOf(this), 1);
  }
}

let app: AndroidApp;
beforeAll(async () => {
  // Comes before the start, so that the app finds this class when it asks for a player.
  Object.assign(expo.modules.ExpoVideo as object, { VideoPlayer: Player });
  app = await startOnline();
  await takeIdentity(app);
});

/** Opens the chat that it lies in. */
async function receive(type: "image" | "video", name: string, bytes: Uint8Array): Promise<void> {
  // The name serves as file name, message id and name of the contact, which is also the text to
  // touch in the list of chats.
  const mediaUri = files.cacheDirectory + name;
  await files.writeBytes(mediaUri, bytes);
  await openWith(name, { type, mediaUri });
}

async function openWith(name: string, media: Partial<Message>): Promise<void> {
  const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
  const contacts = app.inApp<typeof useContacts>("useContacts").getState();
  await contacts.addFromQR(orvelId, publicKeyB64, name);
  const message = { id: name, chatId: orvelId, senderId: orvelId, createdAt: Date.now(), body: "" };
  const { append } = app.inApp<typeof useMessages>("useMessages").getState();
  await append({ ...message, direction: "in", ...media });
  const { setState, getState } = app.inApp<typeof useNavigation>("useNavigation");
  // Back to the list of chats, since the row of the new contact has to be touched there.
  setState({ stack: [] });
  await shows(app, name);
  await until(() => {
    app.touch(name); // for a moment, what lay behind the last page takes no touch
    return getState().stack.length > 0;
  });
}

test("a film can't leave for a window of its own", async () => {
  // One byte is enough, as the fake player decodes nothing.
  await receive("video", "film.mp4", new Uint8Array(1));
  await until(() => app.views("VideoView").length > 0);
  // The array also asks for exactly one such view.
  expect(app.views("VideoView")).toMatchObject([{ fullscreenOptions: { enable: false } }]);
});

/** The only film that has a player. */
const stands = (place: number) =>
  until(() => players.map((one) => one.currentTime).join() === `${place}`);

test("a film has a player only while it can be seen, and stands where it was", async () => {
  const navigation = app.inApp<typeof useNavigation>("useNavigation");
  // The joined positions have to be "0". No player would give an empty text, and two would give
  // "0,0", so the number of players is checked too.
  await stands(0);
  // Tells the app how far the film has come, but leaves currentTime of this player at 0. If a
  // later player stands at 42, the app has remembered it.
  players[0]?.emit("timeUpdate", { currentTime: 42 });
  const { stack } = navigation.getState();
  // A page on top hides the film, which has to give its player back.
  navigation.setState({ stack: [...stack, { name: "search" }] });
  await until(() => players.length === 0);
  navigation.setState({ stack });
  await stands(42);
  app.press("Full screen");
  await until(() => app.words().includes("Close image viewer"));
  // Still one player: the viewer and the chat beneath it must not hold one each.
  await stands(42);
  players[0]?.emit("timeUpdate", { currentTime: 50 });
  const move = (to: "background" | "active") => app.emit("appStateDidChange", { app_state: to });
  move("background");
  await until(() => players.length === 0); // headphones find nothing to play
  move("active");
  await stands(50);
  app.press("Close image viewer");
  await until(() => !app.words().includes("Close image viewer"));
  await stands(50);
  app.press("Record voice note"); // in which the film would be heard
  await until(() => players.length === 0);
  app.buttons().get("Back")?.(); // that of the window on top
  await stands(50);
});

// Needs the film of the tests before, which stands at 50.
test("a film goes on being watched when its upload has ended", async () => {
  app.press("Full screen");
  await until(() => app.words().includes("Close image viewer"));
  await stands(50);
  const { byChat, setMediaUri } = app.inApp<typeof useMessages>("useMessages").getState();
  // The film is the one message received so far.
  const [message] = Object.values(byChat).flat();
  const sent = `${files.cacheDirectory}sent.mp4`;
  await files.writeBytes(sent, new Uint8Array(1));
  await setMediaUri(message?.chatId ?? "", message?.id ?? "", sent);
  // The film stands at 50 already, so without a pause the next check would pass before the app has
  // taken in the new file.
  await pause(100);
  await stands(50);
  app.press("Close image viewer");
  // In the chat the film now comes from the new file, and begins at its start.
  await stands(0);
});

test("a finger that rests on a film opens its menu, wherever the player takes it to be", async () => {
  // Left of or above the view. The finger moves to the very place where it began, so it counts as
  // resting, and it is lifted only once the menu is there.
  const outside = -100;
  app.touchIn("VideoView", "Start", outside);
  app.touchIn("VideoView", "Move", outside);
  await shows(app, "Reply");
  app.touchIn("VideoView", "End", outside);
});

test("a tall screenshot opens with all its pixels", async () => {
  // Cuts off all up to the comma of a data URL, so that "data:image/png;base64,AAAA" leaves "AAAA"
  // to decode.
  await receive("image", "tall.png", fromB64(pictureOf(1280, 2844).replace(/^.*,/, "")));
  const isDrawn = (resizeMethod: string) =>
    app.views("ImageView").some((view) => view.resizeMethod === resizeMethod);
  await until(() => isDrawn("auto"));
  // Checked before the press, so that "none" can only come from the opened viewer.
  expect(isDrawn("none")).toBe(false);
  app.press(app.words().find((words) => words.includes(": Image, ")) ?? "");
  await until(() => isDrawn("none"));
});

test("two fingers on a photo are its own, and no list takes them to turn the page", async () => {
  const uri = `${files.cacheDirectory}tall.png`;
  // A view that doesn't set the property can be scrolled, so anything but false counts as turning
  // pages.
  const turnsPages = () => app.views("HorizontalScrollView").at(-1)?.scrollEnabled !== false;
  // The viewer is still open from the test before, with a single picture in it.
  expect(turnsPages()).toBe(false); // there is one alone
  app.press("Close image viewer");
  // Both attachments point to the file that is there already; two.png is just a name.
  await openWith("two.png", { attachments: [1, 2].map(() => ({ type: "image", uri })) });
  await until(() => app.words().includes("Image 1"));
  app.press("Image 1");
  await until(() => app.words().includes("1 / 2"));
  expect(turnsPages()).toBe(true);
  app.touchIn("HorizontalScrollView", "Start", 1, 2);
  await until(() => !turnsPages());
  app.touchIn("HorizontalScrollView", "End", 1);
  // Once the touch has ended, the list has to turn pages again.
  await until(turnsPages);
});
