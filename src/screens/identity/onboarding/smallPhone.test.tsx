/*
 * Checks in a real browser that the button a newcomer needs next is in sight on a small phone. The
 * first test goes through the onboarding pages and the empty home screen in each supported
 * language; the second sees that the home screen holds back its first words until the notification
 * question is answered. Line breaks and heights decide the outcome, so fonts, viewport and
 * language are set before anything is rendered.
 */
import { cleanup, fireEvent, screen } from "@testing-library/react";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import i18n, { SUPPORTED_LOCALES } from "@/i18n";
import { notifications } from "@/platform/notifications";
import { HomeScreen } from "@/screens/chats/HomeScreen";
import { useIdentity } from "@/store/identity";
import { ss } from "@/utils/secureStore";
import { homeLeads } from "../../../../test/homeLeads";
import { renderScreen } from "../../../../test/renderScreen";
import { NameAndColour } from "./NameAndColour";
import { NewIdentity } from "./NewIdentity";
import { Welcome } from "./Welcome";

/** The system's, above and below, where it has three buttons: the page lies between them. */
const BARS = 24 + 48;

const nothing = () => {};

/** The app's own letters: others take fewer lines. */
beforeAll(async () => {
  for (const face of ["400Regular", "600SemiBold"]) {
    const name = `SpaceGrotesk_${face}`;
    const file = `/node_modules/@expo-google-fonts/space-grotesk/${face}/${name}.ttf`;
    document.fonts.add(await new FontFace(name, `url(${file})`).load());
  }
});

// The language is kept in storage and would outlast these tests.
afterAll(() => ss.delete("app_language"));

test.each(SUPPORTED_LOCALES)(
  "on a small phone each step to the first contact shows its next button: %s",
  async (language) => {
    // 24 + 48 are taken off, so the page gets 568 of the 640 in height.
    await page.viewport(360, 640 - BARS);
    await ss.set("app_language", language); // else the first page goes back to English
    await i18n.changeLanguage(language);
    // The two functions put off own() until the step is rendered; a plain element would read the
    // identity while this list is built.
    const steps = [
      [<Welcome key="1" dbReady onGenerate={nothing} onRestore={nothing} />, "generateBtn"],
      [() => <NewIdentity identity={own()} onContinue={nothing} />, "continueBtn"],
      [() => <NameAndColour identity={own()} onEnter={nothing} />, "continueBtn"],
    ] as const;
    for (const [step, label] of steps) {
      await renderScreen(step);
      await expectInSight(i18n.t(`onboarding.${label}`));
      // Two steps use the same continueBtn label, so a page left mounted would give getByRole two
      // matches and make it throw.
      cleanup();
    }
    await renderScreen(<HomeScreen showArchived={false} {...homeLeads} />);
    await expectInSight(i18n.t("home.addFirstContact"));
  },
);

test("the first words wait while the question about notifications leaves them no room", async () => {
  const permission = vi.spyOn(notifications, "permission").mockResolvedValue("granted");
  // Registered at once, so the real permission comes back even if an expectation below fails.
  onTestFinished(() => permission.mockRestore());
  await page.viewport(360, 740 - BARS);
  await renderScreen(<HomeScreen showArchived={false} {...homeLeads} />);
  const answer = await screen.findByRole("button", { name: i18n.t("notifications.askHide") });
  const title = i18n.t("home.emptyPersonalTitle");
  // Looked for only after the question has been found, so the words are missing from a rendered
  // page and not from an empty one.
  expect(screen.queryByText(title)).toBeNull();
  fireEvent.click(answer);
  await screen.findByText(title);
});

const own = () => useIdentity.getState().identity;

/**
 * Being in the document is not enough here. The points one pixel inside the top and bottom edges,
 * at half the width, must both hit the button or something in it. With top 530 and height 48 they
 * lie at 531 and 577; in a page 568 high the second finds no element, so the button doesn't count
 * as in sight.
 */
async function expectInSight(name: string): Promise<void> {
  const isInSight = () => {
    const button = screen.getByRole("button", { name });
    const { left, top, width, height } = button.getBoundingClientRect();
    return [top + 1, top + height - 1].every((y) =>
      button.contains(document.elementFromPoint(left + width / 2, y)),
    );
  };
  await expect.poll(isInSight).toBe(true); // new buttons can't be touched at once
}
