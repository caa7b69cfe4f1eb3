/*
 * Checks in a real layout that a list inside a page gets a bounded height, and that hiding the
 * pages doesn't reset how far it was scrolled.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { View } from "react-native";
import { expect, test } from "vitest";
import { VAULT_DARK } from "@/theme";
import { ScrollView } from "./lists";
import { TwoPages } from "./TwoPages";

test("a long list scrolls within its page, and keeps its place while it is hidden", async () => {
  const content = (
    <ScrollView testID="list">
      <View style={{ height: 3000 }} />
    </ScrollView>
  );
  const pages = [
    { id: "a", label: "A", content },
    { id: "b", label: "B", content: null },
  ] as const;
  const draw = (display: "flex" | "none") => (
    <View style={{ height: 400, display }}>
      <TwoPages t={VAULT_DARK} pages={pages} current="a" onChange={() => {}} />
    </View>
  );
  const { rerender } = render(draw("flex"));
  // The names above take part of the 400, so a list that is bounded by its page must be lower than
  // that.
  await waitFor(() => expect(screen.getByTestId("list").clientHeight).toBeLessThan(400));
  screen.getByTestId("list").scrollTop = 900;
  rerender(draw("none"));
  // Showing it again at once could skip the report of a size of zero, which is the case under
  // test.
  await new Promise((resolve) => setTimeout(resolve, 100)); // the size is told later
  rerender(draw("flex"));
  await waitFor(() => expect(screen.getByTestId("list").scrollTop).toBe(900));
});
