import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { addPerson, renderScreen } from "../../test/renderScreen";
import { useNavigation } from "./navigation";
import { Places } from "./Places";

/** Presses what lies there on top. */
function tapAt({ x, y, width, height }: DOMRect): void {
  const hit = document.elementFromPoint(x + width / 2, y + height / 2);
  if (hit) fireEvent.click(hit);
}

test("of two rows that are tapped one after the other, the first opens its page", async () => {
  await renderScreen(async () => {
    for (const name of ["Emil", "Grace"]) await addPerson(name);
    return <Places isCovered={false} />;
  });
  const [emil, grace] = ["Emil", "Grace"].map((name) =>
    screen.getByText(name).getBoundingClientRect(),
  ) as [DOMRect, DOMRect];
  tapAt(emil);
  tapAt(grace);
  const open = useNavigation.getState().stack;
  expect(open).toMatchObject([{ name: "chat", contact: { name: "Emil" } }]);
});
