/*
 * Opens a second window while the app is on the page "Channels" and reads where its row of pages
 * starts.
 */
import { expect, test } from "vitest";
import type { useNavigation } from "@/shell/navigation";
import { until } from "../phones/until";
import { WINDOW } from "./fabric";
import { settled, shows, startOnline, takeIdentity } from "./started";

test("a new window begins at the page that was open, and not at the one beside it", async () => {
  const app = await startOnline();
  await takeIdentity(app);
  app.inApp<typeof useNavigation>("useNavigation").setState({ tab: "groups" });
  await shows(app, "Channels");
  await settled();
  app.touch("Channels");
  // Opened before the old one closes, so the app keeps running and its state with it.
  app.openWindow(11);
  app.closeWindow(1);
  /** Android takes no other order to move before the pages have their width. */
  const starts = () => app.views("HorizontalScrollView").map((view) => view.contentOffset);
  await until(() => {
    // One window's width to the right is the second page, while x: 0 would be the first.
    expect(starts()).toContainEqual({ x: WINDOW.width, y: 0 });
    return true;
  });
});
