/*
 * Drives scheduled channel posts through the real store, database and sending pass, with channels
 * served by a fake relay whose rows show what was published. Each test first follows a channel and
 * schedules a post that is due at once, then cancels it, switches profile or leaves the channel.
 * The store outlives a test, so the setup empties the table before it reloads the pending list.
 */
import { beforeEach, expect, test } from "vitest";
import type { Identity } from "@/crypto/identity";
import { deleteScheduled, loadAllScheduled, withDb } from "@/db/local";
import { useChannels } from "@/store/channels";
import { leaveChannel } from "@/store/channels/ownership";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { followChannel, makeUser, serveChannels } from "../../../test/fakeChannel";
import { sendDueMessages } from "./due";

let me: Identity;

beforeEach(async () => {
  await withDb((db) => db.execute("DELETE FROM scheduled_messages"));
  await useScheduledMessages.getState().loadPending();
  me = await makeUser();
  useIdentity.setState({ identity: me, status: "ready" });
});

/** Due at once. */
async function schedulePost() {
  const { channelId, rows } = await followChannel("News");
  const relay = serveChannels({ [channelId]: rows });
  await useChannels.getState().hydrateSubscribed();
  const { scheduleChannelPost } = useScheduledMessages.getState();
  await scheduleChannelPost({ channelId, body: "news", sendAt: Date.now() });
  return { channelId, rows, relay };
}

const row = () => useScheduledMessages.getState().scheduled[0];

test("a post that is cancelled while its channel is read isn't posted", async () => {
  const { rows, relay } = await schedulePost();
  const { acknowledge } = relay;
  // Cancelling from inside the relay's answer places it after the pass has picked up the row and
  // before the channel has been read.
  relay.acknowledge = (event, payload) => {
    void deleteScheduled(row()?.id ?? "");
    return acknowledge(event, payload);
  };
  await sendDueMessages();
  // Without this check, a pass that never reached the channel would also leave the rows empty.
  expect(relay.sent.map(({ event }) => event)).toContain("pubchannel:pull");
  expect(rows).toEqual([]);
});

test("a post that comes due behind the decoy leaves after it", async () => {
  const { rows } = await schedulePost();
  usePreferences.setState({ duressActive: true });
  // Loads the channel list under the decoy. It isn't loaded again afterwards, so the post has to
  // find its channel without that help.
  await useChannels.getState().hydrateSubscribed();
  usePreferences.setState({ duressActive: false });
  useIdentity.setState({ identity: me, status: "ready" });
  await useScheduledMessages.getState().loadPending();
  await sendDueMessages();
  expect(row()?.status).toBe("sent");
  expect(rows).toHaveLength(1);
});

test("nothing waits any more for a channel that the user leaves", async () => {
  const { channelId } = await schedulePost();
  expect(await leaveChannel(channelId)).toBe(true);
  // Reads the database, since an entry left there would come back with the next load.
  expect(await loadAllScheduled()).toEqual([]);
});
