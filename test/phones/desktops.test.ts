import { expect, test } from "vitest";
import { startDesktop } from "./desktop";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const WEEK_MS = 7 * 86_400_000;

test("a second desktop, linked weeks after the first, shows the phone's next text", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await anna.app.write(ben.orvelId, "before any desktop");

  const first = await startDesktop(relays.official, "At home");
  await anna.app.linkDesktop(first.pubKey);
  await until(() => first.orvelId === anna.orvelId && first.isConnected());
  await anna.app.write(ben.orvelId, "to one desktop");
  await until(() => first.texts.length === 1);

  first.disconnect();
  await relays.jump(3 * WEEK_MS); // meanwhile the phone's prekeys are renewed
  await anna.isOnline();
  await anna.app.write(ben.orvelId, "while it was off");
  const second = await startDesktop(relays.official, "At work");
  await anna.app.linkDesktop(second.pubKey);
  await until(() => second.isConnected());
  first.login();
  await anna.app.write(ben.orvelId, "to both");
  await until(() => second.texts.length === 1 && first.texts.length === 3);
  expect(second.texts).toEqual(["to both"]);
  expect(first.texts).toEqual(["to one desktop", "while it was off", "to both"]);
});

test("a revoked desktop gets nothing more, and only the relay's word revokes it", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  const nobody = `CQ${"A".repeat(41)}=`;
  await expect(anna.app.linkDesktop(nobody)).rejects.toThrow("desktop_not_found");
  const desktop = await startDesktop(relays.official, "Lost");
  await anna.app.linkDesktop(desktop.pubKey);
  await until(() => desktop.isConnected());
  const [device] = await anna.app.fetchDevices();
  expect(device).toMatchObject({ name: "Lost" });
  const id = String(device?.id);

  relays.official.spoil("device:revoke", { answer: { ok: false, error: "busy" } });
  await expect(anna.app.revokeDevice(id)).rejects.toThrow("busy");
  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  await expect(anna.app.revokeDevice(id)).rejects.toThrow("Socket not connected");
  expect(await anna.app.knownDevices.read()).toHaveLength(1);

  await anna.app.setDuress(true);
  expect(await anna.app.knownDevices.read()).toEqual([]);
  await expect(anna.app.linkDesktop(desktop.pubKey)).rejects.toThrow("Socket not connected");
  await anna.app.setDuress(false);
  await anna.restore();
  await anna.isOnline();

  await anna.app.revokeDevice(id);
  await until(() => !desktop.isConnected());
  expect(await anna.app.fetchDevices()).toEqual([]);
  desktop.login();
  await until(() => desktop.errors.includes("device_revoked"));
  await anna.app.write(ben.orvelId, "not for the thief");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);
  expect(desktop.texts).toEqual([]);
});

test("what is written before a busy relay has told of the desktop shows there, too", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  const desktop = await startDesktop(relays.official, "At home");
  await anna.app.linkDesktop(desktop.pubKey);
  await until(() => desktop.isConnected());

  await anna.stop();
  const { official } = relays;
  const questions = () => official.log.filter(({ name }) => name === "device:list").length;
  const before = questions();
  official.spoil("device:list", { delayMs: WEEK_MS });
  await anna.start();
  await until(() => questions() > before);
  await anna.app.write(ben.orvelId, "good morning");
  await anna.jump(30_000);
  official.jump(60_000); // ends the delay, and leaves the connections
  await until(() => desktop.texts.length > 0);
  expect(desktop.texts).toEqual(["good morning"]);
});
