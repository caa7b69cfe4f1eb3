import { openOtherApp, untilOthersMayOpen } from "@/components/otherApps";
import { themedAlert } from "@/components/themedAlert";
import { files } from "@/platform/files";
import { keepFile } from "@/platform/keepFile";
import { canOpenFiles, openFile } from "@/platform/openFile";
import { withPickingGuard } from "@/platform/pickers/picking";
import { translate } from "@/runtime/services";
import type { ExportedFile } from "@/store/backup/exportedFiles";
import { rememberShownData } from "@/store/shownData";

/** "noWay": no app takes files. "notKept": also where other data are shown by then. */
type Outcome = "kept" | "notKept" | "noWay";

interface Options {
  mimeType: string;
  title: string;
  doneTitle: string;
}

/**
 * Once the user is back, if the app was left or locked meanwhile. Android doesn't tell whether anything was
 * chosen that keeps the file: the user does, and can choose a folder instead. What the file lacks is told in
 * the end.
 */
export async function shareExported(
  { uri, name, unread }: ExportedFile,
  { doneTitle, ...options }: Options,
): Promise<Outcome> {
  const isStillShown = rememberShownData();
  const canShare = await canOpenFiles();
  await untilOthersMayOpen();
  if (!(await files.info(uri)).exists) throw new Error("media_missing"); // it isn't kept for long
  const open = (work: () => Promise<unknown>) =>
    openOtherApp(isStillShown, () => withPickingGuard(work));

  const isShared = canShare && (await open(() => openFile(uri, name, options)));
  let isKept = isShared && (!keepFile || (await askWhetherKept()));
  if (!isKept && keepFile) {
    const keep = keepFile;
    await open(async () => {
      isKept = await keep(uri, name, options.mimeType);
    });
  }
  if (!isKept && (canShare || keepFile)) return "notKept";
  if (unread.length > 0 && isStillShown()) {
    themedAlert(doneTitle, translate("backup.chatsMissing", { names: unread.join(", ") }));
  }
  return isKept ? "kept" : "noWay";
}

/** Whoever leaves the question has said no. */
const askWhetherKept = (): Promise<boolean> =>
  new Promise((resolve) =>
    themedAlert(translate("backup.keptTitle"), translate("backup.keptBody"), [
      { text: translate("common.no"), style: "cancel", onPress: () => resolve(false) },
      { text: translate("backup.keptBtn"), onPress: () => resolve(true) },
    ]),
  );
