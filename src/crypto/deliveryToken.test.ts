/*
 * Checks that simultaneous and later calls get the same own token, that it decodes to 16 bytes,
 * and that hashing takes the token's text, not its decoded bytes.
 */
import { expect, it } from "vitest";
import { fromB64 } from "@/utils/encoding";
import { getOwnDeliveryToken, hashDeliveryToken } from "./deliveryToken";

it("is one for everyone who asks, and stays", async () => {
  const [first, second] = await Promise.all([getOwnDeliveryToken(), getOwnDeliveryToken()]);
  expect(second).toBe(first);
  expect(await getOwnDeliveryToken()).toBe(first);
  expect(fromB64(first)).toHaveLength(16);
});

it("is hashed as text", () => {
  expect(hashDeliveryToken("AAAAAAAAAAAAAAAAAAAAAA==")).toBe(
    "Kna9obaAfwic73jRCQYc2YeBUtwrF4uhDvVfAcn2zgE=",
  );
});
