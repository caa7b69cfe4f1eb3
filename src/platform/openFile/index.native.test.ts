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

test("a document opens in the app that reads it, and is offered to others where there is none", async () => {
  await openDocument("file:///plan.pdf", "plan.pdf");
  const view = { data: "content://app/plan.pdf", flags: 1 };
  expect(phone.startActivityAsync).toHaveBeenCalledWith("android.intent.action.VIEW", view);
  expect(phone.shareAsync).not.toHaveBeenCalled();

  phone.startActivityAsync.mockRejectedValue(new Error("No Activity found to handle Intent"));
  await openDocument("file:///plan.xyz", "plan.xyz");
  expect(phone.shareAsync).toHaveBeenCalledWith("file:///plan.xyz", { dialogTitle: "plan.xyz" });
});
