/*
 * Renders real translated titles in the bar at a width of 280, in each supported language, and
 * checks that none is cut off. The language and the browser's viewport are shared state, so both
 * are put back afterwards.
 */
import { cleanup, render, screen } from "@testing-library/react";
import { afterAll, expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import i18n, { SUPPORTED_LOCALES } from "@/i18n";
import { VAULT_DARK as t } from "@/theme/palettes";
import { Phone } from "../../test/renderScreen";
import { BackButton } from "./BackButton";
import { IconButton } from "./IconButton";
import { TopBar } from "./TopBar";

const nothing = () => {};

afterAll(() => i18n.changeLanguage("en"));

test.each(SUPPORTED_LOCALES)("titles are whole on the narrowest phone: %s", async (language) => {
  const { innerWidth, innerHeight } = window;
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  await page.viewport(280, 640);
  await i18n.changeLanguage(language);
  for (const [key, big] of [
    ["distLists.title", false],
    ["backup.title", false],
    ["scheduled.listTitle", true],
    ["devices.title", true],
    ["notifications.title", true],
  ] as const) {
    const left = <BackButton t={t} onPress={nothing} />;
    const right = <IconButton t={t} icon="Plus" label="+" onPress={nothing} />;
    render(<TopBar t={t} big={big} title={i18n.t(key)} left={left} right={right} />, {
      wrapper: Phone,
    });
    // Text that is cut or overflows has a scroll size larger than its client size. The key is
    // compared too, so that a failure names the title.
    const { scrollWidth, clientWidth, scrollHeight, clientHeight } = screen.getByRole("heading");
    expect([key, scrollWidth, scrollHeight]).toEqual([key, clientWidth, clientHeight]);
    // Without this the next round would find two headings, and `getByRole` would throw.
    cleanup();
  }
});
