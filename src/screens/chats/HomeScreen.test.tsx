import { screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { homeLeads } from "../../../test/homeLeads";
import { renderScreen } from "../../../test/renderScreen";
import { HomeScreen } from "./HomeScreen";

test.each([280, 360])("on a phone of %i px the app's name keeps off the buttons", async (width) => {
  const { innerWidth, innerHeight } = window;
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  await page.viewport(width, 640);
  await renderScreen(<HomeScreen showArchived={false} {...homeLeads} />);
  const name = screen.getByText("Corvane").getBoundingClientRect();
  const button = screen.getByRole("button", { name: "Search" }).getBoundingClientRect();
  const isBeside = name.top < button.bottom;
  expect(isBeside).toBe(width === 360);
  if (isBeside) expect(name.right).toBeLessThanOrEqual(button.left);
});
