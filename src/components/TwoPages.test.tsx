import { render, screen, waitFor } from "@testing-library/react";
import { ScrollView, View } from "react-native";
import { expect, test } from "vitest";
import { VAULT_DARK } from "@/theme";
import { TwoPages } from "./TwoPages";

test("a long list scrolls within its page", async () => {
  const content = (
    <ScrollView testID="list">
      <View style={{ height: 3000 }} />
    </ScrollView>
  );
  const pages = [
    { id: "a", label: "A", content },
    { id: "b", label: "B", content: null },
  ] as const;
  render(
    <View style={{ height: 400 }}>
      <TwoPages t={VAULT_DARK} pages={pages} current="a" onChange={() => {}} />
    </View>,
  );
  await waitFor(() => expect(screen.getByTestId("list").clientHeight).toBeLessThan(400));
});
