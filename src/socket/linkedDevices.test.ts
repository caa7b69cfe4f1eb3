/*
 * Gives `fetchDevices` an oversized answer from a fake relay, then checks both what lands in the
 * key store and what the caller gets.
 */
import { expect, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { secureStore } from "@/platform/secureStore";
import { logInToFakeRelay } from "../../test/fakeRelay";
import { fetchDevices } from "./linkedDevices";

test("a relay can't fill the key store with its list of desktops, nor hide one by its name", async () => {
  await vault.unlock("self");
  const endless = "x".repeat(1 << 20);
  const office = { id: "a", name: "Office", linkedAt: 1, system: "Linux" };
  // Of "b" the name is cut to 200 characters, while its date and its other fields are left out as
  // too long. The last one is dropped whole, because its id is over the limit and a shortened id
  // would name another device.
  const devices = [
    office,
    { id: "b", name: endless, linkedAt: endless, system: endless },
    { id: endless, name: "Home" },
  ];
  logInToFakeRelay().socket.acknowledge = () => ({ ok: true, devices });
  const [first, ...others] = await fetchDevices(createIdentity());
  expect((await secureStore.getItem("orvel.linked_devices.json"))?.length).toBeLessThan(1_000);
  expect(first).toEqual(office);
  expect(others.map(({ id }) => id)).toEqual(["b"]);
});
