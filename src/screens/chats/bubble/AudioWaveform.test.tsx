/*
 * Checks that a touch on the waveform seeks, and that nothing inside it takes focus.
 */
import { render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { VAULT_DARK } from "@/theme";
import { AudioWaveform } from "./AudioWaveform";

test("a voice note goes on from where its waveform is touched", async () => {
  const onSeek = vi.fn();
  render(<AudioWaveform t={VAULT_DARK} durMs={30_000} posMs={1} width={148} onSeek={onSeek} />);
  const waveform = screen.getByRole("slider");
  expect(waveform.querySelectorAll("[tabindex='0'], button")).toHaveLength(0);
  // 76 / 148 * 30 is 15.4, so bar 15 of 30: half of 30 seconds.
  await userEvent.click(waveform, { position: { x: 76, y: 5 } });
  expect(onSeek).toHaveBeenCalledExactlyOnceWith(15_000);
});
