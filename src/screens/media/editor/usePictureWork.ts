import { useCallback, useEffect, useRef, useState } from "react";
import { randomUuid } from "@/crypto/uuid";
import { files } from "@/platform/files";
import { newEditingFolder } from "./editingFolder";

const LEFT = Symbol("left");

/** Whether its result still counts: the user can have stopped it, or left. */
type Work = (isWanted: () => boolean) => Promise<void>;

/** The slow steps of an editor, one at a time, and the files that they leave. */
export function usePictureWork(onFailure: () => void) {
  const [isBusy, setBusy] = useState(false);
  const current = useRef<symbol | null>(null);
  const last = useRef<Promise<unknown>>(Promise.resolve());
  const [folder] = useState(newEditingFolder);

  const stop = useCallback(() => {
    current.current = null;
    setBusy(false);
  }, []);
  useEffect(
    () => () => {
      current.current = LEFT;
      void last.current.then(() => files.remove(folder)).catch(() => {});
    },
    [folder],
  );

  /** Does nothing while another step runs, nor when the user has left. */
  const run = (work: Work): void => {
    if (current.current) return;
    const own = Symbol();
    const isWanted = () => current.current === own;
    current.current = own;
    setBusy(true);
    const step = work(isWanted)
      .catch(() => {
        if (isWanted()) onFailure();
      })
      .then(() => {
        if (isWanted()) stop();
      });
    last.current = last.current.then(() => step);
  };
  return { isBusy, run, stop, newFile: () => `${folder}${randomUuid()}.jpg` };
}
