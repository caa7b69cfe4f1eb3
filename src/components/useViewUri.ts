import { useEffect, useState } from "react";
import { files } from "@/platform/files";

const isFile = (uri: string | undefined): uri is string => uri?.startsWith("file://") ?? false;

/** An address that a picture or player can load, once it is known. */
export function useViewUri(uri: string | undefined): string | undefined {
  const [found, setFound] = useState<{ uri: string; view: string }>();
  useEffect(() => {
    if (!isFile(uri)) return;
    let mounted = true;
    files.viewUri(uri).then(
      (view) => mounted && setFound({ uri, view }),
      () => {}, // a file that is gone shows nothing
    );
    return () => {
      mounted = false;
    };
  }, [uri]);
  if (!isFile(uri)) return uri;
  return found?.uri === uri ? found.view : undefined;
}
