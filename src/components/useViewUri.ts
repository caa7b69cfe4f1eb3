import { useEffect, useMemo, useState } from "react";
import { files } from "@/platform/files";
import { watchFile } from "@/platform/files/changes";
import { pixelsOfDataUri, pixelsOfFile } from "@/platform/pictures/pictureSize";

const isFile = (uri: string | undefined): uri is string => uri?.startsWith("file://") ?? false;

interface View {
  /** What a picture or player can load. */
  address: string;
  /** NaN where no limit asks for them, and for what the phone's picker gave. */
  pixels: number;
}

/**
 * Known once the file has been looked at, and follows its content. With `maxPixels` there is none for a
 * file or inline data that unfold to a larger picture, or to none.
 */
export function useView(uri: string | undefined, maxPixels?: number): View | undefined {
  const [found, setFound] = useState<{ uri: string; view: View | undefined }>();
  useEffect(() => {
    if (!isFile(uri)) return;
    let mounted = true;
    const find = async () => {
      const pixels = maxPixels === undefined ? Number.NaN : await pixelsOfFile(uri);
      const fits = maxPixels === undefined || pixels <= maxPixels;
      const view = fits ? { address: await files.viewUri(uri), pixels } : undefined;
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
  const inline = useMemo(() => {
    if (!uri) return undefined;
    if (maxPixels === undefined || !uri.startsWith("data:")) {
      return { address: uri, pixels: Number.NaN };
    }
    const pixels = pixelsOfDataUri(uri);
    return pixels <= maxPixels ? { address: uri, pixels } : undefined;
  }, [uri, maxPixels]);
  return isFile(uri) ? (found?.uri === uri ? found.view : undefined) : inline;
}

export const useViewUri = (uri: string | undefined): string | undefined => useView(uri)?.address;
