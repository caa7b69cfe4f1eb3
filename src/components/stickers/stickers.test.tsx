/*
 * Checks the arithmetic of a loop by itself, then renders stickers to check their size, unknown
 * keys and the restart. The sizes come from getBoundingClientRect, so these tests need an
 * environment that does real layout.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { hold, jump, loop, to, valueAt } from "./loop";
import { VaultSticker } from "./VaultSticker";
import { VAULT_PACK } from "./vaultPack";

test("a loop holds, moves and jumps, and each round begins at its start again", () => {
  const bounce = loop(5, hold(100), to(10, 200), to(0, 200, "out"), jump(-4), hold(50));
  // A round lasts 100 + 200 + 200 + 50 = 550 ms, as the jump takes no time. At 150 a quarter of
  // the first move has passed, eased to 5 + 5 × 0.125 = 5.625. At 750 the second round is 200 ms
  // in, hence 7.5 again.
  const moments = [-50, 0, 99, 150, 200, 300, 400, 500, 549, 550, 750];
  const values = moments.map((atMs) => valueAt(bounce, atMs));
  expect(values).toEqual([5, 5, 5, 5.625, 7.5, 10, 2.5, -4, -4, 5, 7.5]);
});

test("every sticker of the pack draws a frame of the size that is asked for", () => {
  expect(new Set(VAULT_PACK.map(({ key }) => key)).size).toBe(16);
  for (const { key } of VAULT_PACK) {
    const { container, rerender, unmount } = render(<VaultSticker stickerKey={key} />);
    const frame = () => (container.firstElementChild as HTMLElement).getBoundingClientRect();
    expect(frame(), key).toMatchObject({ width: 80, height: 80 });
    rerender(<VaultSticker stickerKey={key} size={120} />);
    expect(frame(), key).toMatchObject({ width: 120, height: 120 });
    unmount();
  }
});

// A key has to match exactly: case, a trailing space and the prefix all count.
test.each(["VAULT_OK", "vault_ok ", "ok", ""])("the key %j draws nothing", (key) => {
  expect(render(<VaultSticker stickerKey={key} />).container.childElementCount).toBe(0);
});

test("a sticker moves, and starts over when it is shown again", async () => {
  const opacity = () => {
    const layer = screen.getByText("CONFIRMED").parentElement as HTMLElement;
    return Number(getComputedStyle(layer).opacity);
  };
  const { unmount } = render(<VaultSticker stickerKey="vault_ok" />);
  expect(opacity()).toBe(0);
  await waitFor(() => expect(opacity()).toBeGreaterThan(0));
  // Has to come before the next render, or getByText would find two such texts and throw.
  unmount();
  render(<VaultSticker stickerKey="vault_ok" />);
  expect(opacity()).toBe(0);
});
