/*
 * Exercises the channel store through its public functions, and reaches past them with `ss` to
 * plant malformed items or to look at what lies in storage. The cases cover item names, stored
 * values of the wrong shape, the separate life of join requests, and deletions that fail halfway.
 * They share one storage, so the hook after each test has to empty it for the next.
 */
import { afterEach, expect, test } from "vitest";
import { setFault } from "@/platform/faults";
import { ss } from "@/utils/secureStore";
import {
  deleteAllChannels,
  deleteChannel,
  getChannelCEK,
  getChannelDeliveryToken,
  getChannelHead,
  getChannelMeta,
  getJoinRequest,
  isChannelOwned,
  listChannelIds,
  listJoinRequests,
  saveChannelHead,
  saveChannelSecrets,
  saveChannelSigningKey,
  saveJoinRequest,
} from "./publicChannelStore";

/**
 * Chosen to contain `+`, `/` and padding, so that the id and its form in an item name differ: the
 * name below has `-_v` in front and no `==`.
 */
const ID = "+/vMzMzMzMzMzMzMzMzMzA==";
const item = (kind: string) => `orvel.pubchannel.${kind}.v1.-_vMzMzMzMzMzMzMzMzMzA`;
const secrets = { cek: new Uint8Array(32).fill(1), capability: new Uint8Array(32).fill(2) };
const request = { channelId: ID, name: "n", epkB64: "p", eskB64: "s" };

afterEach(async () => {
  // Comes first, because `deleteAllChannels` rejects when a deletion fails.
  setFault("secureStore", null);
  await deleteAllChannels();
});

test("secrets lie under names that are safe, and their channel in the list as it is", async () => {
  // Three saves at once, two of them for the same channel: a lost update would drop an id from the
  // list, a careless one would enter it twice.
  await Promise.all([
    saveChannelSecrets(ID, secrets),
    saveChannelSecrets(ID, secrets),
    saveChannelSigningKey("AAAA", new Uint8Array(64)),
  ]);
  expect((await listChannelIds()).sort()).toEqual([ID, "AAAA"].sort());
  expect(await ss.get(item("cek"))).not.toBeNull();
  expect(await getChannelCEK(ID)).toEqual(secrets.cek);
  expect(await getChannelDeliveryToken(ID)).toMatch(/^[\w-]{22}$/);
  expect(await isChannelOwned("AAAA")).toBe(true);
  await expect(saveChannelSecrets(ID, { ...secrets, cek: new Uint8Array(31) })).rejects.toThrow(
    "saveChannelSecrets: CEK must be 32 bytes",
  );
});

test("what is stored in another shape counts as missing", async () => {
  // Valid base64, but 3 bytes instead of 32. The signing key in the next line has 32 instead of
  // 64.
  await ss.set(item("cek"), "AAAA");
  await ss.set(item("sign"), Buffer.alloc(32).toString("base64"));
  await ss.set(item("head"), '{"seqNum":"1","postHashB64":"AAAA"}');
  await ss.set(item("meta"), '{"name":"n","channelType":"open","avatarHash":1}');
  expect(await getChannelCEK(ID)).toBeNull();
  expect(await isChannelOwned(ID)).toBe(false);
  expect(await getChannelHead(ID)).toBeNull();
  expect(await getChannelMeta(ID)).toEqual({
    name: "n",
    description: "",
    channelType: "open",
    avatarHash: null,
    channelEd25519PubB64: null,
  });
  const head = { seqNum: 4, postHash: new Uint8Array([1, 2]) };
  await saveChannelHead(ID, head);
  expect(await getChannelHead(ID)).toEqual(head);
});

test("an application outlives its channel until everything is deleted", async () => {
  await saveChannelSecrets(ID, secrets);
  await saveJoinRequest(request);
  await deleteChannel(ID);
  expect(await getChannelCEK(ID)).toBeNull();
  expect(await listJoinRequests()).toEqual([request]);
  await deleteAllChannels();
  expect(await getJoinRequest(ID)).toBeNull();
});

test.each(["secureStore.getItem", "secureStore.deleteItem"])(
  "with %s failing, a deletion says so and can be repeated",
  async (operation) => {
    await saveChannelSecrets(ID, secrets);
    setFault(operation, "fail");
    // Matches only the end of the message, as the counts depend on which operation fails.
    await expect(deleteAllChannels()).rejects.toThrow(/deletions failed$/);
    setFault(operation, null);
    await deleteAllChannels();
    // Holds only if the failed round left the list in place, since the second round finds the
    // items through it.
    expect(await ss.get(item("cek"))).toBeNull();
  },
);
