/*
 * Checks how old a position may be and still count as the present place, with Expo mocked so that
 * the test sets its age.
 */
import { expect, test, vi } from "vitest";

const phone = vi.hoisted(() => ({ getPosition: vi.fn() }));
vi.mock("expo-location", () => ({}));
vi.mock("expo-location/next", () => ({ Location: phone, LocationProfile: { FITNESS: "fitness" } }));
const { location } = await import("./index.native");

test("a place from before the journey isn't where the phone is", async () => {
  const found = { coordinates: { latitude: 1, longitude: 2 }, horizontalAccuracy: 30 };
  // One minute is within the limit of two and passes; the three minutes below are past it, and
  // `current` rejects.
  phone.getPosition.mockResolvedValueOnce({ ...found, timestamp: Date.now() - 60_000 });
  expect(await location.current()).toEqual({ latitude: 1, longitude: 2, accuracyM: 30 });
  phone.getPosition.mockResolvedValueOnce({ ...found, timestamp: Date.now() - 180_000 });
  await expect(location.current()).rejects.toThrow("no position");
  phone.getPosition.mockResolvedValueOnce(null); // it knows none at all
  await expect(location.current()).rejects.toThrow("no position");
});
