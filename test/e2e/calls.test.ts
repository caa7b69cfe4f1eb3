/*
 * Lets three pages call each other through a network started for these tests, with Chromium's fake
 * camera and microphone. The tests share the pages that `beforeAll` opened and depend on their
 * order: Anna and Ben become contacts there and stay in their chat, while Carla joins in for the
 * group call. Whether a call works is judged by `hear`, which watches the packets that arrive
 * inside the page, and not by what the screen claims.
 */
import { type Browser, chromium, type Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { allLinks } from "@/calls/group/links";
import type { sendGroupMessage } from "@/socket/groups/send";
import type { useCall } from "@/store/call";
import type { useContacts } from "@/store/contacts";
import type { useGroups } from "@/store/groups";
import type { useIdentity } from "@/store/identity";
import { type Network, startNetwork } from "../../relay/network";
import { chromiumOptions } from "../../scripts/setup.mjs";
import { openContext } from "./context";
import { reachInside } from "./inside";
import { acceptRequest, addFirstContact, message, press, takeIdentity, write } from "./steps";

let network: Network;
let browser: Browser;
let anna: Page;
let ben: Page;
let carla: Page;
let ids: string[];

beforeAll(async () => {
  network = await startNetwork({ app: { appFolder: "dist/web" }, ports: [0, 0, 0] });
  // The fakes are added to the usual arguments instead of replacing them. One flag supplies an
  // artificial camera and microphone, the other grants access to them without a prompt.
  const { args, ...options } = chromiumOptions();
  const fakes = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];
  browser = await chromium.launch({ ...options, args: [...args, ...fakes] });
  const open = async (port: number) => {
    const context = await openContext(browser, { viewport: { width: 412, height: 915 } });
    await reachInside(context);
    const page = await context.newPage();
    await page.goto(network.addresses[port] ?? "");
    return page;
  };
  [anna, ben, carla] = await Promise.all([open(0), open(1), open(2)]);
  ids = await Promise.all([
    takeIdentity(anna, "Anna"),
    takeIdentity(ben, "Ben"),
    takeIdentity(carla, "Carla"),
  ]);
  await addFirstContact(anna, ids[1] ?? "");
  await write(anna, "Hello Ben");
  await acceptRequest(ben, "Hello Ben");
  await write(ben, "Hello Anna");
  await message(anna, "Hello Anna").waitFor();
});
afterAll(async () => {
  // If the start failed, one or both may not be there.
  await browser?.close();
  await network?.stop();
});

/** Until a little more sound, and in a video call pictures, has come in from each other one. */
const hear = (page: Page, others = 1, kinds: readonly string[] = ["audio"]) =>
  page.evaluate(
    async ([count, wanted]) => {
      const rest = () => new Promise((resolve) => setTimeout(resolve, 50));
      // A call between two keeps its connection in `activePeer`, a group call in its links. Both
      // are read anew in each round, and an empty place is left out.
      const peers = () => {
        const { activePeer } = inApp<typeof useCall>("useCall").getState();
        const links = inApp<typeof allLinks>("allLinks")();
        const all = [activePeer, ...links.map(({ peer }) => peer)];
        return all.flatMap((peer) => (peer ? [peer.pc as unknown as RTCPeerConnection] : []));
      };
      const packetsOf = async (peer: RTCPeerConnection, kind: string): Promise<number> => {
        const stats = [...(await peer.getStats()).values()];
        const inbound = stats.find((one) => one.type === "inbound-rtp" && one.kind === kind);
        // Before the first packet of a kind there may be no such entry, which counts as 0.
        return inbound?.packetsReceived ?? 0;
      };
      const before = new Map<RTCPeerConnection, number[]>(); // a connection may be replaced meanwhile
      const hasMore = async (peer: RTCPeerConnection): Promise<boolean> => {
        const now = await Promise.all(wanted.map((kind) => packetsOf(peer, kind)));
        // The first count seen of a connection is its baseline: with 40 audio packets at first, 47
        // are too few and 50 will do. A replacement isn't in the map yet, so it gets a baseline of
        // its own.
        const first = before.get(peer) ?? now;
        before.set(peer, first);
        return now.every((packets, i) => packets >= (first[i] ?? 0) + 10);
      };
      for (;;) {
        const more = await Promise.all(peers().map(hasMore));
        // With no connection at all `every` would be true, so the number of connections has to be
        // met as well.
        if (more.length >= count && more.every(Boolean)) return;
        await rest();
      }
    },
    [others, kinds] as const,
  );

test("two people see and hear each other, also while one of them writes", async () => {
  await press(anna, "Video call");
  await anna.getByText("CALLING…").waitFor();
  await press(ben, "Accept");
  const both = [anna, ben];
  // The two fingerprints are compared with each other, not with a fixed text.
  const codes = both.map((page) => page.getByLabel(/^Session fingerprint/).innerText());
  const [onAnnas, onBens] = await Promise.all(codes);
  expect(onAnnas).toBe(onBens);
  await Promise.all(both.map((page) => hear(page, 1, ["audio", "video"])));

  const pictures = (count: number) => expect.poll(() => anna.locator("video").count()).toBe(count);
  await pictures(2);
  // The label names the present state: pressing "Camera on" turns the camera off.
  await press(ben, "Camera on");
  await pictures(1); // Ben's avatar covers the black that he sends
  await press(ben, "Camera off");
  await pictures(2);
  await anna.evaluate(() => {
    const { localStream } = inApp<typeof useCall>("useCall").getState();
    // `stop()` raises no `ended` event by itself, so the event has to be sent by hand afterwards.
    const [camera] = (localStream as unknown as MediaStream).getVideoTracks();
    camera?.stop();
    camera?.dispatchEvent(new Event("ended")); // as when it is unplugged
  });
  await anna.getByText("OFF", { exact: true }).waitFor();
  await press(anna, "Camera off");
  // Each call of `hear` takes new baselines, so pictures that came before the camera was lost
  // don't count.
  await hear(ben, 1, ["audio", "video"]);
  await pictures(2);

  await press(anna, "Minimize call");
  await write(anna, "I can see you");
  await message(anna, "I can see you").waitFor();
  await Promise.all(both.map((page) => hear(page, 1, ["audio", "video"])));
  await press(anna, "Return to call");
  await press(anna, "End call");
  await Promise.all(both.map((page) => page.getByText(/^Video call · \d+s/).waitFor()));
  await message(ben, "I can see you").waitFor();
});

test("who declines with a few words sends them", async () => {
  await press(ben, "Voice call");
  await press(anna, "REPLY");
  await press(anna, "I am in a meeting");
  await message(ben, "I am in a meeting").waitFor();
  await ben.getByText("Call declined").waitFor();
});

test("a relay that has started anew knows no old credentials, and the next call connects", async () => {
  const areOnline = (wanted: boolean) =>
    Promise.all(
      [anna, ben].map((page) =>
        page.waitForFunction((is) => inApp<() => boolean>("isConnected")() === is, wanted),
      ),
    );
  await network.official.stop();
  // Offline has to be seen first: without this wait, the state from before the stop could pass for
  // the new connection.
  await areOnline(false);
  await network.official.restart();
  await areOnline(true);
  await press(anna, "Voice call");
  await press(ben, "Accept");
  await Promise.all([anna, ben].map((page) => hear(page)));
  await press(anna, "End call");
  await ben.getByRole("button", { name: "Voice call" }).waitFor();
});

test("three talk in a group, two of whom have joined at once", async () => {
  const all = [anna, ben, carla];
  await Promise.all(all.map((page) => page.reload())); // a second try begins like the first one
  // The time makes the name differ from that of an earlier try, so the exact search below finds
  // one group.
  const name = `Friends ${Date.now()}`;
  await anna.getByRole("tab", { name: /communities/i }).waitFor();
  await anna.evaluate(
    async ([groupName, members]) => {
      const { addByOrvelId } = inApp<typeof useContacts>("useContacts").getState();
      // Anna has only Ben as a contact so far, so Carla is added before the group is made.
      await addByOrvelId(members[2] ?? "");
      const { createGroup } = inApp<typeof useGroups>("useGroups").getState();
      const { id } = await createGroup(groupName, members, "#05b875");
      const { identity } = inApp<typeof useIdentity>("useIdentity").getState();
      const send = inApp<typeof sendGroupMessage>("sendGroupMessage");
      if (identity) await send({ identity, groupId: id, plaintext: "Hello" });
    },
    [name, ids] as const,
  );
  // One page after the other waits until the group has reached it, so all three know it before the
  // call starts.
  for (const page of all) {
    await page.getByRole("tab", { name: /communities/i }).click();
    await page.getByText(name, { exact: true }).click();
  }
  await press(anna, "Start group call");
  // Both press at once, so either may join while the other is still joining. Afterwards each of
  // the three has to hear two others.
  await Promise.all([ben, carla].map((page) => press(page, "Join the voice call")));
  await Promise.all(all.map((page) => hear(page, 2)));

  await press(ben, "Back");
  await press(ben, "Return to group call");
  await press(anna, "Hang up");
  await ben.getByRole("button", { name: "Hang up" }).waitFor({ state: "hidden" });
});
