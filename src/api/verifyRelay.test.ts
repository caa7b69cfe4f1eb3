/*
 * Checks that a self-hosted relay answering with oversized texts still passes, but comes back cut
 * to a displayable size.
 */
import { expect, onTestFinished, test } from "vitest";
import { startNetwork } from "../../relay/network";
import { verifyRelay } from "./verifyRelay";

test("a relay can tell of itself no more than fits on the screen", async () => {
  const network = await startNetwork();
  onTestFinished(() => network.stop());
  process.env.GATEWAY = network.addresses[0];
  const long = "My relay\n".repeat(100);
  // The two required features stand behind a hundred others, so they are found only if the check
  // runs before the list is cut.
  const features = [...Array.from({ length: 100 }, () => long), "mailbox", "prekeys"];
  const answer = { name: long, version: long, features };
  network.selfHosted.spoil("GET /relay/info", { status: 200, answer });
  const check = await verifyRelay(network.selfHosted);
  expect(check).toMatchObject({ ok: true, info: { name: expect.stringMatching(/^My relay My/) } });
  // Name, version and 20 features of 64 characters make 22 × 64 = 1,408, plus the JSON around
  // them.
  expect(JSON.stringify(check).length).toBeLessThan(2_000);
});
