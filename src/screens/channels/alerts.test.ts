/*
 * Checks which words a failure gets, and that `orTell` keeps silent when the shown data has
 * changed during the work.
 */
import { expect, test } from "vitest";
import { hostAlerts } from "@/components/themedAlert";
import { usePreferences } from "@/store/preferences";
import { channelReasonOf, orTell } from "./alerts";

// Codes come bare or inside an Error. `pubchannel:msg_timeout` counts as offline by its ending,
// while `pubchannel:msg_no_ack` falls through to the general text.
test.each([
  ["banned", "The owner has removed you from this channel."],
  [
    "not_found",
    "Your relay doesn't know this channel. It may have been deleted, or live on another relay.",
  ],
  ["bad_delivery_token", "This link doesn't match the channel. Ask for a new one."],
  [new Error("pubchannel:msg_timeout"), "No connection. Please try again later."],
  ["pubchannel:msg_no_ack", "Something went wrong. Please try again."],
  ["duplicate_name", "You already own a channel with this name."],
])("%s is told in words", (error, text) => {
  expect(channelReasonOf(error)).toBe(text);
});

test("the decoy hears of nothing that was begun before it", async () => {
  const told: unknown[] = [];
  const stop = hostAlerts((entry) => entry && told.push(entry.title));
  // Switches the decoy on midway. The first run began outside it and stays untold; the second
  // begins and ends in it, so it is told.
  const fail = async () => {
    usePreferences.setState({ duressActive: true });
    return { ok: false, error: "offline" };
  };
  expect(await orTell("channels.postFailed", fail)).toBe(false);
  expect(told).toEqual([]);
  expect(await orTell("channels.postFailed", fail)).toBe(false); // begun in it
  expect(told).toEqual(["Couldn't post"]);
  usePreferences.setState({ duressActive: false });
  stop();
});
