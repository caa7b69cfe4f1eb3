import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { VAULT_DARK as t } from "@/theme";
import { renderScreen } from "../../../../test/renderScreen";
import { Post } from "./Post";

test("a finger that rests on a picture that isn't there asks the owner whether the post shall go", async () => {
  const elsewhere = `blob:${"a".repeat(32)}:key:nonce::${"a".repeat(56)}.onion`; // not fetched unasked
  const post = { id: "1", from: "ABC-DEFG-HJKM", body: "", senderName: null, ts: 1, seqNum: 0 };
  const onDelete = vi.fn();
  await renderScreen(
    <Post
      t={t}
      post={{ ...post, media: { kind: "image", uri: elsewhere } }}
      isOwn={false}
      author="Ben"
      hasNamesake={false}
      isLost={false}
      onDelete={onDelete}
    />,
  );
  await page.getByText("Not loaded · tap to retry").click({ delay: 700 });
  expect(onDelete).toHaveBeenCalledOnce();
});
