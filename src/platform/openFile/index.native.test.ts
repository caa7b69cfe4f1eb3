import { expect, test, vi } from "vitest";

const phone = vi.hoisted(() => ({
  startActivityAsync: vi.fn(),
  shareAsync: vi.fn(),
  isAvailableAsync: vi.fn(),
}));
vi.mock("expo-intent-launcher", () => phone);
vi.mock("expo-sharing", () => phone);
vi.mock("expo-file-system/legacy", () => ({
  getContentUriAsync: async (uri: string) => uri.replace("file://", "content://app"),
}));
const { openDocument } = await import("./index.native");

const VIEWER = { mayRead: 1, newTask: 1 << 28, multipleTask: 1 << 27, notInRecents: 1 << 23 };

test("a document opens in a task that isn't listed, and is offered to others where no app reads it", async () => {
  await openDocument("file:///plan.pdf", "plan.pdf");
  const flags = Object.values(VIEWER).reduce((all, flag) => all + flag);
  const view = { data: "content://app/plan.pdf", flags };
  expect(phone.startActivityAsync).toHaveBeenCalledWith("android.intent.action.VIEW", view);
  expect(phone.shareAsync).not.toHaveBeenCalled();

  phone.startActivityAsync.mockRejectedValue(new Error("No Activity found to handle Intent"));
  await openDocument("file:///plan.xyz", "plan.xyz");
  expect(phone.shareAsync).toHaveBeenCalledWith("file:///plan.xyz", { dialogTitle: "plan.xyz" });
});
