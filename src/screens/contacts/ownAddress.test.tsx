/*
 * Tests the user's own link by recording each change of it during rendering. The tests compare
 * that history and not just the last link, so a wrong one that shows for a single render makes
 * them fail. The history, the decoy mode and the home relay are shared state and are reset around
 * each test.
 */
import { act, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ShownContext } from "@/components/shown";
import { resetHomeRelay, setHomeRelay } from "@/net/homeRelay";
import { encodeIdentityQR, parseIdentityQR } from "@/net/inviteLinks";
import { getOwnMailboxRootB64 } from "@/net/mailboxId";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { renderScreen } from "../../../test/renderScreen";
import { LinkScreen } from "./add/LinkScreen";
import { useOwnLink } from "./ownAddress";

/**
 * 56 characters is the length of a version 3 onion name.
 */
const relay = { onion: `${"a".repeat(56)}.onion` };
/**
 * After this the link also needs the mailbox root, which is read asynchronously, so it can't be
 * ready at the first render.
 */
const moveHome = () => setHomeRelay({ relay, since: 1, previous: null });

/** All that the user gets to see, one after the other. */
const links: string[] = [];

/**
 * Records while rendering and not in an effect, so that short-lived links are caught too. Redraws
 * with the same link add nothing.
 */
function OwnLink() {
  const link = useOwnLink(encodeIdentityQR);
  if (link !== links.at(-1)) links.push(link);
  return <div>{link}</div>;
}

// Empties the array in place, since the component and the tests share it.
beforeEach(() => void links.splice(0));
afterEach(() => {
  usePreferences.setState({ duressActive: false });
  resetHomeRelay();
});

test("the link of somebody with a relay of their own waits until it names relay and mailbox", async () => {
  const { identity } = await renderScreen(async () => {
    await moveHome();
    return <OwnLink />;
  });
  await screen.findByText(/^corvane:/);
  const { orvelId, publicKeyB64 } = identity;
  const mailboxRootB64 = await getOwnMailboxRootB64();
  // The empty link stands for the wait. Exactly one link may follow, so one that lacks relay or
  // mailbox would break the comparison.
  expect(links[0]).toBe("");
  expect(links.slice(1).map(parseIdentityQR)).toEqual([
    { orvelId, publicKeyB64, relay, mailboxRootB64 },
  ]);
});

test("a tab that stays open has the link of today after a move, and that of another profile after a change", async () => {
  const tab = (isShown: boolean) => (
    <ShownContext value={isShown}>
      <OwnLink />
    </ShownContext>
  );
  const { rerender, identity } = await renderScreen(tab(true));
  // The move happens while the tab is hidden. The hook doesn't subscribe to the home relay, so it
  // is the return of the tab that makes it read the new one.
  rerender(tab(false));
  await moveHome();
  rerender(tab(true));
  await waitFor(() => expect(parseIdentityQR(links.at(-1))?.relay).toEqual(relay));

  const { createSlot, switchSlot } = useIdentity.getState();
  await act(async () => switchSlot(await createSlot()));
  const told = links.map(parseIdentityQR);
  // Leaves out what doesn't parse as well as the links of the first profile. One link must remain,
  // so the new ID never appeared together with the old relay.
  const ofOther = told.filter((one) => one && one.orvelId !== identity.orvelId);
  expect(ofOther).toMatchObject([{ relay: null, mailboxRootB64: null }]);
});

test("the page with such a link says what else it allows", async () => {
  await renderScreen(async () => {
    await moveHome();
    return <LinkScreen onBack={() => {}} />;
  });
  await screen.findByText(/add you\. Because you use your own relay/);
});

test("the decoy's link tells nothing of the real relay and mailbox", async () => {
  await renderScreen(async () => {
    await moveHome();
    // Set after the move, so that there is a real relay to hide; hydrate then loads the decoy
    // before the first render.
    usePreferences.setState({ duressActive: true });
    await useIdentity.getState().hydrate();
    return <OwnLink />;
  });
  const decoy = useIdentity.getState().identity;
  // A single entry also means no empty link came first: without a relay the address is ready at
  // once.
  expect(links.map(parseIdentityQR)).toMatchObject([
    { orvelId: decoy?.orvelId, relay: null, mailboxRootB64: null },
  ]);
});
