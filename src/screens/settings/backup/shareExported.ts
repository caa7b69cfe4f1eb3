import { openOtherApp, untilInSight } from "@/components/otherApps";
import { themedAlert } from "@/components/themedAlert";
import { files } from "@/platform/files";
import { canOpenFiles, openFile } from "@/platform/openFile";
import { withPickingGuard } from "@/platform/pickers/picking";
import { translate } from "@/runtime/services";
import type { ExportedFile } from "@/store/backup";
import { rememberShownData } from "@/store/shownData";

/**
 * Once the user is back, if the app was left or locked meanwhile. False where no app takes files, and where
 * other data are shown by then. What the file lacks is told in the end.
 */
export async function shareExported(
  { uri, name, unread }: ExportedFile,
  { doneTitle, ...options }: { mimeType: string; title: string; doneTitle: string },
): Promise<boolean> {
  const isStillShown = rememberShownData();
  const canShare = await canOpenFiles();
  await untilInSight();
  if (!(await files.info(uri)).exists) throw new Error("media_missing"); // it isn't kept for long
  const open = () => withPickingGuard(() => openFile(uri, name, options));
  const isShared = canShare && (await openOtherApp(isStillShown, open));
  if (unread.length > 0 && isStillShown()) {
    themedAlert(doneTitle, translate("backup.chatsMissing", { names: unread.join(", ") }));
  }
  return isShared;
}
