/*
 * Keeps the query and the outcome of a GIF search for a screen. Typing starts a search after a
 * pause of 400 ms, while clearing and searching again do so at once. Each search takes a number
 * from a shared counter, and its outcome is kept only while the counter still stands at that
 * number.
 */
import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import { type GifResult, NoGifServiceError, searchGifs } from "./search";

const TYPING_PAUSE_MS = 400;

type State =
  | { kind: "loading" }
  | { kind: "failed"; isOffered: boolean }
  | { kind: "found"; gifs: readonly GifResult[] };

/** The newest search wins, however long the others take. */
export function useGifSearch(isShown: boolean) {
  const [query, setQuery] = useState("");
  const [state, setState] = useState<State | null>(null);
  const run = useRef(0);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  const search = useCallback(async (words: string) => {
    clearTimeout(timer.current);
    const own = ++run.current;
    setState({ kind: "loading" });
    // Both outcomes become a state, so a failed search doesn't reject, and callers needn't wait
    // for it.
    const next = await searchGifs(words).then(
      (gifs): State => ({ kind: "found", gifs }),
      (error): State => ({ kind: "failed", isOffered: !(error instanceof NoGifServiceError) }),
    );
    if (run.current === own) setState(next);
  }, []);

  const type = useCallback(
    (words: string) => {
      setQuery(words);
      clearTimeout(timer.current);
      // Outdates a running search already now, or its GIFs could appear during the pause under the
      // new words.
      run.current += 1;
      timer.current = setTimeout(() => void search(words), TYPING_PAUSE_MS);
    },
    [search],
  );
  const clear = useCallback(() => {
    setQuery("");
    void search("");
  }, [search]);

  const searchAgain = () => void search(query);
  const hasNone = state === null || (state.kind === "found" && state.gifs.length === 0);
  // GIFs found before stay when the screen is shown again, and so does a failure.
  const open = useEffectEvent(() => hasNone && searchAgain());
  useEffect(() => {
    if (isShown) open();
  }, [isShown]);
  useEffect(
    () => () => {
      run.current += 1;
      clearTimeout(timer.current);
    },
    [],
  );
  return { query, state, type, clear, search: searchAgain };
}
