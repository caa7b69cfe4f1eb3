import { expect, test, vi } from "vitest";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { makeUser } from "../../../../test/fakeChannel";
import { postText } from "./posting";

const upload = vi.hoisted(() => ({ during: () => {} }));
vi.mock("@/crypto/media", async (original) => ({
  ...(await original<typeof import("@/crypto/media")>()),
  encryptAndUploadMedia: async () => {
    upload.during();
    return "blob:";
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
});
