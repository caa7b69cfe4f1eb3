import { themedAlert } from "@/components/themedAlert";
import { canOpenFiles, openFile } from "@/platform/openFile";
import { translate } from "@/runtime/services";
import type { ExportedFile } from "@/store/backup";
import { withPickingGuard } from "@/utils/picking";

/** False where no app takes files. What the file lacks is told in the end. */
export async function shareExported(
  { uri, name, unread }: ExportedFile,
  { doneTitle, ...options }: { mimeType: string; title: string; doneTitle: string },
): Promise<boolean> {
  const canShare = await canOpenFiles();
  if (canShare) await withPickingGuard(() => openFile(uri, name, options));
  if (unread.length > 0) {
    themedAlert(doneTitle, translate("backup.chatsMissing", { names: unread.join(", ") }));
  }
  return canShare;
}
