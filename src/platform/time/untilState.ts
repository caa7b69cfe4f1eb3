import { withTimeLimit } from "./timeLimit";

interface Store<State> {
  getState(): State;
  subscribe(listener: () => void): () => void;
}

/** Ends when the store's state passes, or with the limit. Gives whether it has passed. */
export async function untilState<State>(
  store: Store<State>,
  passes: (state: State) => boolean,
  limitMs: number,
): Promise<boolean> {
  let stop = () => {};
  const passed = new Promise<boolean>((resolve) => {
    const look = () => passes(store.getState()) && resolve(true);
    stop = store.subscribe(look);
    look();
  });
  try {
    return await withTimeLimit(limitMs, "", () => passed);
  } catch {
    return false;
  } finally {
    stop();
  }
}
