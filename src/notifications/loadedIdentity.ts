import type { Identity } from "@/crypto/identity";
import { untilState } from "@/platform/time/untilState";
import { useIdentity } from "@/store/identity";

const LIMIT_MS = 60_000;

/**
 * The active profile's, once it is known. Null: there is none, or it couldn't be loaded. The process may
 * be an old one, in which that has failed before.
 */
export async function loadedIdentity(): Promise<Identity | null> {
  const isLoaded = ({ hydrated, status }: ReturnType<typeof useIdentity.getState>) =>
    hydrated && status !== "loading";
  await untilState(useIdentity, isLoaded, LIMIT_MS);
  const { identity, error, hydrate } = useIdentity.getState();
  if (!identity && error) await hydrate();
  return useIdentity.getState().identity;
}
