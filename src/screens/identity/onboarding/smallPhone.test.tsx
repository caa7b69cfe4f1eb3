import { cleanup, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import i18n from "@/i18n";
import { HomeScreen } from "@/screens/chats/HomeScreen";
import { useIdentity } from "@/store/identity";
import { homeLeads } from "../../../../test/homeLeads";
import { renderScreen } from "../../../../test/renderScreen";
import { NameAndColour } from "./NameAndColour";
import { NewIdentity } from "./NewIdentity";
import { Welcome } from "./Welcome";

const nothing = () => {};

test.each(["en", "it", "es"])(
  "on a small phone each step to the first contact shows its next button: %s",
  async (language) => {
    await page.viewport(360, 640);
    await i18n.changeLanguage(language);
    const steps = [
      [<Welcome key="1" dbReady onGenerate={nothing} onRestore={nothing} />, "generateBtn"],
      [() => <NewIdentity identity={own()} onContinue={nothing} />, "continueBtn"],
      [() => <NameAndColour identity={own()} onEnter={nothing} />, "continueBtn"],
    ] as const;
    for (const [step, label] of steps) {
      await renderScreen(step);
      expectInSight(i18n.t(`onboarding.${label}`));
      cleanup();
    }
    await renderScreen(<HomeScreen showArchived={false} {...homeLeads} />);
    expectInSight(i18n.t("home.addFirstContact"));
  },
);

const own = () => useIdentity.getState().identity;

function expectInSight(name: string): void {
  const button = screen.getByRole("button", { name });
  const { left, top, width, height } = button.getBoundingClientRect();
  for (const y of [top + 1, top + height - 1]) {
    expect(button.contains(document.elementFromPoint(left + width / 2, y))).toBe(true);
  }
}
