/*
 * Drives two phone-sized pages in one Chromium, Anna's and Ben's, and checks what becomes of
 * pictures and a video that Anna sends. Both pages live through the whole run, so the order of the
 * tests counts: each expects Anna to be where the one before left her, in her chat with Ben.
 * Sending goes through the visible buttons. Groups, channels, changes of screen and the reading of
 * what Ben received go through the app's own stores and functions, reached by name with inApp
 * inside the page, which is why their imports here are types.
 */
import { type Browser, chromium, type Page } from "playwright";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { resolveMedia } from "@/crypto/media";
import type { loadMessagesByChat } from "@/db/local";
import type { files } from "@/platform/files";
import type { push, useNavigation } from "@/shell/navigation";
import type { ShellRoute } from "@/shell/routes";
import type { sendGroupMessage } from "@/socket/groups/send";
import type { useChannels } from "@/store/channels";
import type { useContacts } from "@/store/contacts";
import type { useGroups } from "@/store/groups";
import type { useIdentity } from "@/store/identity";
import type { toB64 } from "@/utils/encoding";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { film } from "../media/film";
import { asPhoto, tellsPlace } from "../media/photo";
import { until } from "../phones/until";
import { openContext } from "./context";
import { reachInside } from "./inside";
import { acceptRequest, addFirstContact, message, press, takeIdentity, write } from "./steps";

let network: Network;
let browser: Browser;
let anna: Page;
let ben: Page;

beforeAll(async () => {
  network = await startNetwork({ app: { appFolder: "dist/web" }, ports: [0, 0] });
  browser = await chromium.launch(chromiumOptions());
  const open = async (port: number) => {
    const context = await openContext(browser, { viewport: { width: 412, height: 915 } });
    // Applied to the context before its page exists, so that it is in place when the app loads.
    await reachInside(context);
    const page = await context.newPage();
    await page.goto(network.addresses[port] ?? "");
    return page;
  };
  [anna, ben] = await Promise.all([open(0), open(1)]);
  const [, benId] = await Promise.all([takeIdentity(anna, "Anna"), takeIdentity(ben, "Ben")]);
  // The order is needed: Ben accepts the request by the text of the message, so Anna must have
  // written it first. Writing also leaves her in the chat, where the first test attaches its
  // photos.
  await addFirstContact(anna, benId);
  await write(anna, "Hello Ben");
  await acceptRequest(ben, "Hello Ben");
});
afterAll(async () => {
  // If the setup failed halfway, one of these was never assigned; the question mark keeps that
  // first error from being hidden by another.
  await browser?.close();
  await network?.stop();
});

/** What others have sent to this phone, and can still be opened. */
const receivedPictures = (page: Page) =>
  page.evaluate(async () => {
    const { identity } = inApp<typeof useIdentity>("useIdentity").getState();
    const { subscribed, loadFeed } = inApp<typeof useChannels>("useChannels").getState();
    for (const { channelId } of subscribed) if (identity) await loadFeed(channelId, identity);
    // Asked for again after the loading, because a state taken earlier need not hold the feeds
    // that loadFeed has brought in.
    const { feeds } = inApp<typeof useChannels>("useChannels").getState();
    const { contacts } = inApp<typeof useContacts>("useContacts").getState();
    const { groups } = inApp<typeof useGroups>("useGroups").getState();
    const chats = [...contacts.map(({ orvelId }) => orvelId), ...groups.map(({ id }) => id)];
    const load = inApp<typeof loadMessagesByChat>("loadMessagesByChat");
    const messages = (await Promise.all(chats.map(load))).flat();
    // A chat message names its media in mediaUri or in its attachments, a channel post in media.
    // Entries without media stay in the list as undefined and are skipped in the loop below.
    const uris = [
      ...messages.flatMap(({ mediaUri, attachments }) => [
        mediaUri,
        ...(attachments ?? []).map(({ uri }) => uri),
      ]),
      ...subscribed.flatMap(({ channelId }) =>
        (feeds[channelId] ?? []).map(({ media }) => media?.uri),
      ),
    ];
    const pictures: { uri: string; width: number; height: number; content: string }[] = [];
    for (const uri of uris) {
      const path = await inApp<typeof resolveMedia>("resolveMedia")(uri);
      if (!uri || !path) continue;
      const bytes = await inApp<typeof files>("files").readBytes(path);
      // Rejects on bytes that are no picture, and the whole call with it, so this can't be used
      // once Ben holds the video of a later test. The size is that of the upright picture, since a
      // turn noted in the photo is applied while decoding.
      const { width, height } = await createImageBitmap(new Blob([new Uint8Array(bytes)]));
      pictures.push({ uri, width, height, content: inApp<typeof toB64>("toB64")(bytes) });
    }
    return pictures;
  });

/**
 * Files handed over as name, type and bytes, one or several. Paths are excluded, so a test needs
 * no file on disk.
 */
type Chosen = Exclude<Parameters<Page["setInputFiles"]>[1], string | readonly string[]>;

async function attach(kind: string, chosen: Chosen): Promise<void> {
  await press(anna, "Attach file");
  // The wait for the chooser starts before the press; begun afterwards, it could miss an event
  // that has already fired.
  const [chooser] = await Promise.all([anna.waitForEvent("filechooser"), press(anna, kind)]);
  await chooser.setFiles(chosen);
}

test("several photos go out in one message, with what was written to them", async () => {
  const buffer = await anna.screenshot({ type: "jpeg" });
  const photos = ["a.jpg", "b.jpg"].map((name) => ({ name, mimeType: "image/jpeg", buffer }));
  await attach("Photo", photos);
  await anna.getByText("2 attachments").waitFor();
  await anna.getByPlaceholder("Add a message… (optional)").fill("From the lake");
  await press(anna, "Send");
  const received = message(ben, "From the lake");
  // Waiting for the second image gives both time to arrive; the count after it then rules out a
  // third. Both files hold the same bytes, so equal photos must not be merged into one.
  await received.locator("img").nth(1).waitFor();
  expect(await received.locator("img").count()).toBe(2);
});

describe("a photo that knows its place arrives without it", () => {
  let photo: { name: string; mimeType: string; buffer: Buffer };

  beforeAll(async () => {
    const buffer = Buffer.from(asPhoto(await anna.screenshot({ type: "jpeg" })));
    photo = { name: "a.jpg", mimeType: "image/jpeg", buffer };
    const invite = await anna.evaluate(async () => {
      const { identity } = inApp<typeof useIdentity>("useIdentity").getState();
      const [contact] = inApp<typeof useContacts>("useContacts").getState().contacts;
      const { createGroup } = inApp<typeof useGroups>("useGroups").getState();
      if (!identity || !contact) return "";
      const members = [identity.orvelId, contact.orvelId];
      const { id: groupId } = await createGroup("Chess", members, "#3b82f6");
      const send = inApp<typeof sendGroupMessage>("sendGroupMessage");
      await send({ identity, groupId, plaintext: "Hello" });
      const { createChannel } = inApp<typeof useChannels>("useChannels").getState();
      const made = await createChannel({ name: "News", description: "", channelType: "open" });
      return made.ok ? made.invite : "";
    });
    // Ben has to join, because receivedPictures goes through the channels he is subscribed to and
    // would otherwise wait in vain for the channel's picture.
    await ben.evaluate(async (link) => {
      const { identity } = inApp<typeof useIdentity>("useIdentity").getState();
      const { joinViaInvite } = inApp<typeof useChannels>("useChannels").getState();
      if (identity) await joinViaInvite(link, identity);
    }, invite);
  });

  // Goes straight to a screen instead of tapping through the app. One route object serves the
  // three places, carrying contact, group and channel together, hence the cast. The stack is
  // emptied first, so nothing from the previous way remains beneath.
  const open = (place: "chat" | "groupChat" | "channelFeed") =>
    anna.evaluate((name) => {
      const [contact] = inApp<typeof useContacts>("useContacts").getState().contacts;
      const [group] = inApp<typeof useGroups>("useGroups").getState().groups;
      const [channel] = inApp<typeof useChannels>("useChannels").getState().subscribed;
      inApp<typeof useNavigation>("useNavigation").setState({ stack: [] });
      const route = { name, contact, group, channelId: channel?.channelId };
      inApp<typeof push>("push")(route as ShellRoute);
    }, place);

  const choose = async (button: string, chosen: Chosen) => {
    const [chooser] = await Promise.all([anna.waitForEvent("filechooser"), press(anna, button)]);
    await chooser.setFiles(chosen);
  };

  // The keys are more than titles: one that starts with "several" expects two arrivals, and one
  // that contains "file" expects the exact size in pixels. Renaming a way can change what is
  // checked.
  const WAYS: Record<string, () => Promise<void>> = {
    async photo() {
      await open("chat");
      await attach("Photo", photo);
      await anna.getByRole("button", { name: "Send message" }).last().click();
    },
    async file() {
      await open("chat");
      await attach("File", photo);
    },
    async "several files"() {
      await open("chat");
      // Unlike a single file, which leaves as soon as it is chosen, several wait for a press on
      // Send.
      await attach("File", [photo, photo]);
      await press(anna, "Send");
    },
    async "view once"() {
      await open("chat");
      await press(anna, "Attach file");
      await press(anna, "View once");
      await choose("PHOTO ↗", photo);
      await press(anna, /^done$/i);
      await press(anna, "SEND");
    },
    async "a group's file"() {
      await open("groupChat");
      await attach("File", photo);
    },
    async "a channel's picture"() {
      await open("channelFeed");
      await choose("Attach image", photo);
      await press(anna, /^Send/);
    },
  };

  // The last way ends in the channel's feed, but the tests below attach to the chat without
  // opening it themselves.
  afterAll(() => open("chat"));

  test.each(Object.keys(WAYS))("as %s", async (way) => {
    const before = await receivedPictures(ben);
    await WAYS[way]?.();
    const added = way.startsWith("several") ? 2 : 1;
    // Ben's pictures add up over the tests, so the count is compared with the one before. With 2
    // there and one sent, this goes on until there are exactly 3, then hands over the list; a
    // surplus picture would never satisfy it.
    const all = await until(async () => {
      const now = await receivedPictures(ben);
      return now.length === before.length + added && now;
    });
    const known = before.map(({ uri }) => uri);
    const arrived = all.filter(({ uri }) => !known.includes(uri));
    expect(arrived).toHaveLength(added);
    for (const { content, width, height } of arrived) {
      expect(tellsPlace(Buffer.from(content, "base64"))).toBe(false);
      expect(width).toBeGreaterThan(height); // as the phone was held
      // The screenshot was 412 wide and 915 high, and the photo made from it is seen lying on its
      // side. Sent as a file it must keep each pixel, 915 by 412; in the other ways it may be
      // scaled, as long as it stays wider than high.
      if (way.includes("file")) expect([width, height]).toEqual([915, 412]);
    }
  });
});

test("a trimmed video arrives as long as it was left, and with its sound", async () => {
  await attach("Video", { name: "a.mp4", mimeType: "video/mp4", buffer: Buffer.from(film()) });
  const range = anna.getByTestId("trim-range");
  await range.hover({ position: { x: 2, y: 20 } }); // once its page has come in
  const { x = 0, y = 0, width = 0 } = (await range.boundingBox()) ?? {};
  await anna.mouse.down();
  // The hover left the pointer at the left edge of the range, so this drags the beginning inwards
  // by a third of the width. The steps produce moves in between, as a finger would.
  await anna.mouse.move(x + width / 3, y + 20, { steps: 5 });
  await anna.mouse.up();
  await press(anna, "Save");
  await press(anna, "Proceed");

  const video = ben.locator("video");
  await video.waitFor();
  const played = await video.evaluate(async (element) => {
    const player = element as HTMLVideoElement & { webkitAudioDecodedByteCount: number };
    player.muted = true; // else a page that nobody has touched may not play
    await player.play();
    // Half a second has to be played before the count of decoded audio bytes means anything;
    // without a sound track it would stay at 0.
    while (player.currentTime < 0.5) await new Promise((resolve) => setTimeout(resolve, 50));
    return { seconds: player.duration, sound: player.webkitAudioDecodedByteCount };
  });
  // It begins at a whole picture, and there is one every second.
  expect(played.seconds).toBeGreaterThan(2.9);
  // The bounds lie 1.2 seconds apart, a little more than the one second by which the beginning can
  // shift.
  expect(played.seconds).toBeLessThan(4.1);
  expect(played.sound).toBeGreaterThan(0);
});

test("what lies open is covered while the app is left, and is as it was afterwards", async () => {
  const leave = (isLeft: boolean) =>
    anna.evaluate((hidden) => {
      // The property is laid over the browser's own. It must be configurable, or the second call,
      // which sets it back to false, would throw.
      Object.defineProperty(document, "hidden", { configurable: true, value: hidden });
      document.dispatchEvent(new Event("visibilitychange"));
    }, isLeft);
  const buffer = await anna.screenshot({ type: "jpeg" });
  await attach("Photo", { name: "a.jpg", mimeType: "image/jpeg", buffer });
  const caption = anna.getByPlaceholder("Add a caption…");
  await caption.fill("Half a sentence");
  await anna.waitForTimeout(300); // the trip to the picker has ended
  await leave(true);
  await anna.getByText("CORVANE SECURE SESSION").click({ trial: true }); // nothing lies over it
  await leave(false);
  // A real click, which gets through only when the cover is gone again.
  await caption.click();
  expect(await caption.inputValue()).toBe("Half a sentence");
});
