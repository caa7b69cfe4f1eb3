/*
 * Taps and focuses in the built app at moments when a page is not yet fully there. Both tests
 * share one app, and the second begins with the chat that the first has opened.
 */
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import type { createIdentity } from "@/crypto/identity";
import type { useNavigation } from "@/shell/navigation";
import type { useContacts } from "@/store/contacts";
import { until } from "../phones/until";
import type { AndroidApp } from "./phone";
import { shows, startOnline, takeIdentity } from "./started";

let app: AndroidApp;
beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
  await pause(500); // a second tap on what has led here would hit nothing
});

test("a row that was tapped while the page of another one was being drawn opens nothing", async () => {
  const contacts = app.inApp<typeof useContacts>("useContacts").getState();
  // Each row is awaited before the next person is added, so both can be touched when the loop
  // ends.
  for (const name of ["Emil", "Grace"]) {
    const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
    await contacts.addFromQR(orvelId, publicKeyB64, name);
    await shows(app, name);
  }
  app.touch("Emil");
  // Nothing is awaited between the two touches, so the row is still there to be hit.
  app.touch("Grace");
  const { stack } = app.inApp<typeof useNavigation>("useNavigation").getState();
  // An array has to match in length too, so a second chat on the stack would fail.
  expect(stack).toMatchObject([{ name: "chat", contact: { name: "Emil" } }]);
});

test("a field to be written in at once asks for the keyboard, which a new window can't have yet", async () => {
  app.inApp<typeof useNavigation>("useNavigation").setState({ stack: [{ name: "search" }] });
  // The focus has to reach the phone as a command, because that is what brings the keyboard up.
  await until(() => app.commands.includes("focus"));
});
