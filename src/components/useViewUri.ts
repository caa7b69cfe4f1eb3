import { useEffect, useState } from "react";
import { files } from "@/platform/files";
import { watchFile } from "@/platform/files/changes";

const isFile = (uri: string | undefined): uri is string => uri?.startsWith("file://") ?? false;

/** An address that a picture or player can load, once it is known. Follows the file's content. */
export function useViewUri(uri: string | undefined): string | undefined {
  const [found, setFound] = useState<{ uri: string; view: string }>();
  useEffect(() => {
    if (!isFile(uri)) return;
    let mounted = true;
    const find = () =>
      void files.viewUri(uri).then(
        (view) => mounted && setFound({ uri, view }),
        () => {}, // a file that is gone shows nothing
      );
    find();
    const stopWatching = watchFile(uri, find);
    return () => {
      mounted = false;
      stopWatching();
    };
  }, [uri]);
  if (!isFile(uri)) return uri;
  return found?.uri === uri ? found.view : undefined;
}
