import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { mediaDirectory } from "@/utils/mediaPaths";
import { makeUser } from "../../../../test/fakeChannel";
import { postText } from "./posting";

const upload = vi.hoisted(() => ({ during: () => {} }));
vi.mock("@/crypto/media", async (original) => ({
  ...(await original<typeof import("@/crypto/media")>()),
  encryptAndUploadMedia: async () => {
    upload.during();
    return "blob:a:key:nonce";
  },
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
