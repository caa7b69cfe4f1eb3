import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { mediaDirectory } from "@/utils/mediaPaths";
import { makeUser } from "../../../../test/fakeChannel";
import { postText, sendLostAgain } from "./posting";

const upload = vi.hoisted(() => ({ during: () => {} }));
const kept = vi.hoisted(() => new Map([["blob:old:key:nonce", "picture.jpg"]]));
vi.mock("@/crypto/media", async (original) => ({
  ...(await original<typeof import("@/crypto/media")>()),
  encryptAndUploadMedia: async () => {
    upload.during();
    return "blob:a:key:nonce";
  },
  resolveMedia: async (uri: string) => kept.get(uri) ?? null,
}));

test("a picture whose upload outlasts the profile isn't posted from another one", async () => {
  const sendPost = vi.fn(async () => ({ ok: true }) as const);
  useChannels.setState({ sendPost });
  useIdentity.setState({ identity: await makeUser() });
  const image = { path: "file", name: "a.jpg", w: 1, h: 1 };
  expect(await postText("channel", "draft", "", image)).toBe(true);
  upload.during = () => usePreferences.setState({ duressActive: true });
  expect(await postText("channel", "draft", "", image)).toBe(false);
  expect(sendPost).toHaveBeenCalledTimes(1);
  usePreferences.setState({ duressActive: false });
  upload.during = () => {};
});

test("what was uploaded for a post that is refused doesn't stay on the phone", async () => {
  useIdentity.setState({ identity: await makeUser() });
  const kept = `${mediaDirectory()}a.enc`;
  await files.writeBytes(kept, new Uint8Array(1));
  const answers = [{ ok: true }, { ok: false, error: "banned" }] as const;
  for (const answer of answers) {
    useChannels.setState({ sendPost: async () => answer });
    const image = { path: "file", name: "a.jpg", w: 1, h: 1 };
    expect(await postText("channel", "draft", "", image)).toBe(answer.ok);
    await vi.waitFor(async () => expect((await files.info(kept)).exists).toBe(answer.ok));
  }
});

test("a lost post goes with a new upload, and not at all when nobody has its picture any more", async () => {
  const identity = await makeUser();
  const sendAgain = vi.fn(async () => ({ ok: true }) as const);
  useIdentity.setState({ identity });
  useChannels.setState({ sendAgain });
  const post = { id: "id", from: identity.orvelId, body: "", senderName: null, ts: 1, seqNum: 0 };
  const media = { kind: "image", uri: "blob:old:key:nonce", w: 4, h: 3 } as const;
  await sendLostAgain("channel", { ...post, media });
  await sendLostAgain("channel", { ...post, media: { ...media, uri: "blob:gone:key:nonce" } });
  const sent = { ...post, media: { ...media, uri: "blob:a:key:nonce" } };
  expect(sendAgain.mock.calls).toEqual([["channel", sent, identity]]);
});
