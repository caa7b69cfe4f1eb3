import { expect, test, vi } from "vitest";
import { headlessTasks } from "./index.native";

const makers = vi.hoisted(() => new Map<string, () => () => Promise<void>>());
vi.mock("react-native", () => ({
  AppRegistry: {
    registerHeadlessTask: (name: string, make: () => () => Promise<void>) => makers.set(name, make),
  },
}));

test("work that fails ends too: the phone stays awake until it hears so", async () => {
  headlessTasks.register("wake", async () => {
    throw new Error("no relay");
  });
  const run = makers.get("wake")?.();
  await expect(run?.()).resolves.toBeUndefined();
});
