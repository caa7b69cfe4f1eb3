import { useEffect, useMemo, useState } from "react";
import { files } from "@/platform/files";
import { watchFile } from "@/platform/files/changes";
import { pixelsOfDataUri, pixelsOfFile } from "@/utils/pictureSize";

const isFile = (uri: string | undefined): uri is string => uri?.startsWith("file://") ?? false;

/**
 * An address that a picture or player can load, once it is known. Follows the file's content. With
 * `maxPixels` there is none for a file or inline data that unfold to a larger picture, or to none.
 */
export function useViewUri(uri: string | undefined, maxPixels?: number): string | undefined {
  const [found, setFound] = useState<{ uri: string; view: string | undefined }>();
  useEffect(() => {
    if (!isFile(uri)) return;
    let mounted = true;
    const find = async () => {
      const fits = maxPixels === undefined || (await pixelsOfFile(uri)) <= maxPixels;
      const view = fits ? await files.viewUri(uri) : undefined;
      if (mounted) setFound({ uri, view });
    };
    const findAgain = () => void find().catch(() => {}); // a file that is gone shows nothing
    findAgain();
    const stopWatching = watchFile(uri, findAgain);
    return () => {
      mounted = false;
      stopWatching();
    };
  }, [uri, maxPixels]);
  const isRefused = useMemo(() => {
    if (maxPixels === undefined || !uri?.startsWith("data:")) return false;
    return !(pixelsOfDataUri(uri) <= maxPixels);
  }, [uri, maxPixels]);
  if (isFile(uri)) return found?.uri === uri ? found.view : undefined;
  return isRefused ? undefined : uri;
}
