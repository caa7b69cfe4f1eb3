import { cleanup, screen } from "@testing-library/react";
import { afterAll, expect, test } from "vitest";
import { page } from "vitest/browser";
import i18n, { SUPPORTED_LOCALES } from "@/i18n";
import { HomeScreen } from "@/screens/chats/HomeScreen";
import { useIdentity } from "@/store/identity";
import { ss } from "@/utils/secureStore";
import { homeLeads } from "../../../../test/homeLeads";
import { renderScreen } from "../../../../test/renderScreen";
import { NameAndColour } from "./NameAndColour";
import { NewIdentity } from "./NewIdentity";
import { Welcome } from "./Welcome";

/** The system's, above and below: the page lies between them. */
const BARS = 48;

const nothing = () => {};

afterAll(() => ss.delete("app_language"));

test.each(SUPPORTED_LOCALES)(
  "on a small phone each step to the first contact shows its next button: %s",
  async (language) => {
    await page.viewport(360, 640 - BARS);
    await ss.set("app_language", language); // else the first page goes back to English
    await i18n.changeLanguage(language);
    const steps = [
      [<Welcome key="1" dbReady onGenerate={nothing} onRestore={nothing} />, "generateBtn"],
      [() => <NewIdentity identity={own()} onContinue={nothing} />, "continueBtn"],
      [() => <NameAndColour identity={own()} onEnter={nothing} />, "continueBtn"],
    ] as const;
    for (const [step, label] of steps) {
      await renderScreen(step);
      await expectInSight(i18n.t(`onboarding.${label}`));
      cleanup();
    }
    await renderScreen(<HomeScreen showArchived={false} {...homeLeads} />);
    await expectInSight(i18n.t("home.addFirstContact"));
  },
);

const own = () => useIdentity.getState().identity;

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
