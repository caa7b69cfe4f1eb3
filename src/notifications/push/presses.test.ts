import { beforeEach, expect, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { setNotificationOpenChatHandler } from "./openTarget";
import { takePress } from "./presses";

const press = { notificationId: "n", data: { channelId: "news", isChannel: true }, button: null };

beforeEach(async () => {
  await vault.unlock("self");
  useIdentity.setState({ identity: createIdentity("self"), hydrated: true, status: "ready" });
});

test("a tap that was still looking for its chat opens nothing in the decoy", async () => {
  const open = vi.fn();
  setNotificationOpenChatHandler(open);
  await takePress(press);
  expect(open).toHaveBeenCalledExactlyOnceWith({ channelId: "news" });

  vi.spyOn(useContacts.getState(), "hydrate").mockImplementationOnce(async () => {
    await usePreferences.getState().setDuress(true);
    useIdentity.setState({ identity: createIdentity("self"), hydrated: true, status: "ready" });
  });
  await takePress(press);
  expect(open).toHaveBeenCalledOnce();
});
