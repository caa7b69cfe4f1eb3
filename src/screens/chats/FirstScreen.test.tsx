import { act, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import type { Identity } from "@/crypto/identity";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { ThemeProvider } from "@/theme";
import type { Contact } from "@/types/contact";
import { FirstScreen } from "./FirstScreen";

vi.mock("react-native-safe-area-context", () => ({ useSafeAreaInsets: () => ({ bottom: 0 }) }));

const show = () => render(<FirstScreen />, { wrapper: ThemeProvider });
const contact = (orvelId: string) => ({ orvelId }) as Contact;

test("an identity that couldn't be read isn't replaced by a new one", () => {
  useIdentity.setState({ hydrated: true, status: "idle", identity: null, error: "no key" });
  show();
  expect(screen.getAllByRole("button").map((button) => button.textContent)).toEqual(["Retry"]);
});

test("a message keeps the receiver it was begun for, and its text when they aren't found", async () => {
  const addByOrvelId = vi.fn().mockRejectedValue(new Error("No identity found"));
  useContacts.setState({ contacts: [contact("AAA")], addByOrvelId });
  useIdentity.setState({ hydrated: true, identity: { orvelId: "ME" } as Identity });
  show();
  const text = screen.getByPlaceholderText<HTMLInputElement>("Encrypted message…");
  await userEvent.type(text, "Hello");
  act(() => useContacts.setState({ contacts: [contact("BBB")] })); // someone new has written
  await userEvent.type(text, "{Enter}");

  await screen.findByText("No identity found");
  expect(addByOrvelId).toHaveBeenCalledExactlyOnceWith("AAA");
  expect(text.value).toBe("Hello");
  expect(document.activeElement).toBe(text);
});
