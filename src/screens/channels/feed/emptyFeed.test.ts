/*
 * Checks which text an empty feed gets for each state of the channels store. The key from whyEmpty
 * is looked up in the English texts, so a key without a text fails too.
 */
import { expect, test } from "vitest";
import { channels } from "@/i18n/en/channels";
import { useChannels } from "@/store/channels";
import { whyEmpty } from "./emptyFeed";

const ID = "channel";
const LISTED = {
  channelId: ID,
  name: "News",
  description: "",
  channelType: "open",
  avatarHash: null,
} as const;
const FOLLOWED = { subscribed: [{ ...LISTED, owned: false, channelEd25519PubB64: null }] };
const WAITING = { pendingApplications: [{ channelId: ID, name: "News", epkB64: "" }] };

// An empty pattern stands for null, when no reason is given. The fourth row has both a
// subscription and an ending: the subscription wins.
test.each([
  [{ ...FOLLOWED, feeds: { [ID]: [] } }, /^No posts/],
  [{ ...FOLLOWED, feeds: { [ID]: [] }, troubles: { [ID]: "offline" } }, /^$/],
  [{ ...FOLLOWED, feeds: { [ID]: [] }, loading: [ID] }, /^$/],
  [{ ...FOLLOWED, endings: { [ID]: "banned" as const }, feeds: { [ID]: [] } }, /^No posts/],
  [{ endings: { [ID]: "banned" as const } }, /^The owner has removed you/],
  [{ endings: { [ID]: "deleted" as const } }, /^This channel has been deleted/],
  [{ ...WAITING, directory: [LISTED] }, /when the owner approves/],
  [{ directory: [{ ...LISTED, channelType: "approval" as const }] }, /ask to join/],
  [{}, /lets you in/],
  [{ hydrated: false }, /^$/],
])("%j", (state, text) => {
  // Each row overrides only what it names, on top of a hydrated initial state.
  const key = whyEmpty(ID, { ...useChannels.getInitialState(), hydrated: true, ...state }, false);
  const texts: Record<string, string> = channels.channels;
  expect(key ? texts[key.replace("channels.", "")] : "").toMatch(text);
});
