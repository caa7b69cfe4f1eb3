/*
 * Opens an attachment in another app. Its address is resolved to a local path, the file is copied
 * under the name to show, and that copy is handed over. Where there is no path, an alert gives the
 * reason, but only while the message is still shown.
 */
import { openOtherApp } from "@/components/otherApps";
import { resolveMediaDetailed } from "@/crypto/media";
import { openDocument } from "@/platform/openFile";
import { rememberShownData } from "@/store/shownData";
import { namedCopy } from "./namedCopy";
import { tellMissing } from "./tellMissing";

/**
 * "Scan.PDF" gives "pdf". A name that doesn't end in a dot with 1 to 8 letters or digits, such as
 * "notes", gives "bin".
 */
const extensionOf = (name: string): string =>
  /\.([a-z0-9]{1,8})$/i.exec(name)?.[1]?.toLowerCase() ?? "bin";

/** Of a peer only what we decrypt ourselves is opened, never a place that its text names. */
export async function openAttachment(uri: string, name: string, isOwn: boolean): Promise<void> {
  if (!isOwn && !uri.startsWith("blob:")) return;
  // Taken before the first await, since a download may take long and the screen may have changed
  // by the time its result is used.
  const isStillShown = rememberShownData();
  const { path, state } = await resolveMediaDetailed(uri, extensionOf(name));
  if (path) {
    const copy = await namedCopy(path, name);
    await openOtherApp(isStillShown, () => openDocument(copy, name)).catch(() => {});
  } else if (isStillShown()) tellMissing(uri, state === "expired");
}
