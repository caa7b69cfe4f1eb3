import type { Page } from "playwright";

/** How long each frame of the page takes while the work goes on: 16.7 ms where nothing holds it up. */
export async function framesDuring(page: Page, work: () => Promise<unknown>): Promise<number[]> {
  await page.evaluate(() => {
    const scope = globalThis as unknown as { frames: number[] | null };
    const frames: number[] = [];
    scope.frames = frames;
    let last = performance.now();
    const next = (now: number) => {
      frames.push(now - last);
      last = now;
      if (scope.frames === frames) requestAnimationFrame(next);
    };
    requestAnimationFrame(next);
  });
  await work();
  const frames = await page.evaluate(() => {
    const scope = globalThis as unknown as { frames: number[] | null };
    const taken = scope.frames ?? [];
    scope.frames = null;
    return taken;
  });
  return frames.slice(1);
}
