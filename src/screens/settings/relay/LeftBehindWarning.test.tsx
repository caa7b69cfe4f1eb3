/*
 * Checks that a followed channel is named in the warning before a move to the official relay. The
 * stores are filled inside the callback, before the component is created.
 */
import { screen } from "@testing-library/react";
import { test } from "vitest";
import { useChannels } from "@/store/channels";
import { VAULT_DARK } from "@/theme";
import { followChannel, serveChannels } from "../../../../test/fakeChannel";
import { renderScreen } from "../../../../test/renderScreen";
import { LeftBehindWarning } from "./LeftBehindWarning";

test("a move names the channels that it ends", async () => {
  await renderScreen(async () => {
    await followChannel("News");
    serveChannels({});
    await useChannels.getState().hydrateSubscribed();
    return <LeftBehindWarning t={VAULT_DARK} target={null} />;
  });
  // Waits for the text to appear; the name can then be looked up at once.
  await screen.findByText(/^These channels stay on the relay that you leave/);
  screen.getByText("News");
});
