/*
 * Checks that `openDocument` tries the phone's own app first and falls back to sharing when that
 * fails.
 */
import { expect, test, vi } from "vitest";

const phone = vi.hoisted(() => ({
  preview: vi.fn(async (_uri: string) => {}),
  shareAsync: vi.fn(),
  isAvailableAsync: vi.fn(),
}));
vi.mock("expo-sharing", () => phone);
vi.mock("expo-file-system", () => ({
  File: class {
    constructor(readonly uri: string) {}
    /**
     * Every instance reports to the one spy, with the address it was made from.
     */
    preview = () => phone.preview(this.uri);
  },
}));
vi.mock("expo-file-system/legacy", () => ({
  // Changes the address visibly, so the test can tell which one was passed on.
  getContentUriAsync: async (uri: string) => uri.replace("file://", "content://app"),
}));
const { openDocument } = await import("./index.native");

test("a document opens in the app for its kind, and is offered to others where there is none", async () => {
  await openDocument("file:///my%20plan.pdf", "my plan.pdf");
  expect(phone.preview).toHaveBeenCalledWith("content://app/my%20plan.pdf");
  expect(phone.shareAsync).not.toHaveBeenCalled();

  // Sharing must get the file's original address, not the converted one.
  phone.preview.mockRejectedValue(new Error("no app opens this"));
  await openDocument("file:///plan.xyz", "plan.xyz");
  expect(phone.shareAsync).toHaveBeenCalledWith("file:///plan.xyz", { dialogTitle: "plan.xyz" });
});
