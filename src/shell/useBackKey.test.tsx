/*
 * Runs the back key and incoming links together over the real navigation stack, and reads the
 * names of the open screens after each step. The two share the browser's history, so one must not
 * react to what is meant for the other.
 */
import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { renderScreen } from "../../test/renderScreen";
import { useIncomingLinks } from "./links";
import { push, useNavigation } from "./navigation";
import { Places } from "./Places";
import { useBackKey } from "./useBackKey";

function App() {
  useBackKey(null);
  useIncomingLinks(true);
  return <Places isCovered={false} />;
}

const pressBack = () =>
  act(() => {
    // The press is imitated by a popstate sent by hand, so that it is handled before act returns.
    history.replaceState(null, "");
    window.dispatchEvent(new PopStateEvent("popstate"));
  });
const openScreens = () => useNavigation.getState().stack.map(({ name }) => name);

test("the back key leaves one page of a screen, then the screen; two taps open it once", async () => {
  await renderScreen(<App />);
  act(() => {
    push({ name: "contacts" });
    push({ name: "add" });
    // The second tap: the same screen on top isn't pushed again.
    push({ name: "add" });
  });
  expect(openScreens()).toEqual(["contacts", "add"]);
  fireEvent.click(screen.getByRole("button", { name: /By Orvel ID/ }));
  screen.getByPlaceholderText("XXX-XXXX-XXXX");
  pressBack();
  screen.getByRole("button", { name: /By Orvel ID/ });
  expect(openScreens()).toEqual(["contacts", "add"]);
  pressBack();
  expect(openScreens()).toEqual(["contacts"]);
  pressBack();
  expect(openScreens()).toEqual([]);
});

test("a link in the address bar of the open page opens, and isn't taken for the back key", async () => {
  await renderScreen(<App />);
  act(() => push({ name: "contacts" }));
  history.replaceState(null, "", "/g");
  // A new hash can send popstate as well as hashchange. Were that taken for the back key,
  // "contacts" would be gone from the stack.
  location.hash = "v1/group_1/Friends/AAA-AAAA-AAAA";
  await screen.findByText("Join group");
  expect(openScreens()).toEqual(["contacts", "groupJoin"]);
  expect(location.hash).toBe("");
});
