/*
 * Holds a finger on the retry button of a picture that wasn't fetched and expects onDelete once.
 * The press lands on a button inside the card, so this covers the way through HoldContext.
 */
import { screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { VAULT_DARK as t } from "@/theme";
import { hold } from "../../../../test/hold";
import { renderScreen } from "../../../../test/renderScreen";
import { Post } from "./Post";

test("a finger that rests on a picture that isn't there asks the owner whether the post shall go", async () => {
  // It has to pass parseBlobUri, or Post would draw neither picture nor button.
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
  await hold(await screen.findByRole("button", { name: "Not loaded · tap to retry" }));
  expect(onDelete).toHaveBeenCalledOnce();
});
