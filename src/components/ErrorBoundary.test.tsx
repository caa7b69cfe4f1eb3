/*
 * Breaks a child on purpose, then checks the report and the way back through the standard
 * fallback.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ThemeProvider } from "@/theme";
import { ErrorBoundary } from "./ErrorBoundary";

/**
 * Read at each drawing, so changing it takes effect at the next retry.
 */
let isBroken = true;

function Screen() {
  if (isBroken) throw new Error("broken");
  return "whole";
}

test("what can't be drawn is reported, and drawn again on demand", () => {
  vi.spyOn(console, "error").mockReturnValue(); // React tells of it as well
  const onError = vi.fn();
  render(
    <ErrorBoundary onError={onError}>
      <Screen />
    </ErrorBoundary>,
    { wrapper: ThemeProvider },
  );
  expect(onError).toHaveBeenCalledExactlyOnceWith(new Error("broken"));
  const retry = () => fireEvent.click(screen.getByRole("button", { name: "Retry" }));
  // Still broken, so the fallback has to return; the second retry looks up its button anew.
  retry();
  isBroken = false;
  retry();
  expect(screen.getByText("whole")).toBeTruthy();
});
