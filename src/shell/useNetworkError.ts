import { useEffect, useState } from "react";
import { create } from "zustand";
import { onTorGettingOn, torPatienceMs } from "@/net/torOnTheWay";
import { appState } from "@/platform/appState";
import type { AppStateStatus } from "@/platform/appState/types";
import { giveUpAfter } from "@/platform/time/timers";
import { useConnection } from "@/store/connection";
import { type PublishStatus, useIdentity } from "@/store/identity";
import { useRelayPause } from "@/store/relayPause";
import { shouldArmNetErrorTimer } from "./fullScreen";
import { useNavigation } from "./navigation";
import type { RouteName } from "./routes";

const PATIENCE_MS = 5_000;
/** Where the way to the relay is chosen. */
const REMEDIES: ReadonlySet<RouteName | undefined> = new Set(["torConnection", "relay"]);

/** The user has been told, and goes on without a network until it is back. */
export const useGoesOn = create<{ goesOn: boolean }>()(() => ({ goesOn: false }));

/** Only the first try to register an identity counts as one: without a network many follow. */
function usePublishStatus(): PublishStatus {
  const publishStatus = useIdentity((s) => s.publishStatus);
  const orvelId = useIdentity((s) => s.identity?.orvelId);
  const [triedId, setTriedId] = useState<string>();
  const hasTried = publishStatus === "failed" || publishStatus === "published";
  if (hasTried && triedId !== orvelId) setTriedId(orvelId);
  return publishStatus === "publishing" && triedId === orvelId ? "failed" : publishStatus;
}

/** As requests do: as long as Tor gets on, the relay may still be reached. */
function useTorGetsOn(): boolean {
  const [getsOn, setGetsOn] = useState(false);
  useEffect(() => {
    let callOff = () => {};
    const stop = onTorGettingOn(() => {
      setGetsOn(true);
      callOff();
      callOff = giveUpAfter(torPatienceMs(), () => setGetsOn(false));
    });
    return () => {
      stop();
      callOff();
    };
  }, []);
  return getsOn;
}

/**
 * Whether the relay has been out of reach for so long that the user is told: once, until the
 * connection has been back. That hides the app, but not the settings that can help.
 */
export function useNetworkError(showsOnboarding: boolean) {
  const online = useConnection((s) => s.online);
  const hasIdentity = useIdentity((s) => s.identity !== null);
  const publishStatus = usePublishStatus();
  const isPaused = useRelayPause((s) => s.isPaused);
  const torGetsOn = useTorGetsOn();
  const isAtRemedy = useNavigation(({ tab, stack }) =>
    stack.length > 0 ? REMEDIES.has(stack.at(-1)?.name) : tab === "settings",
  );
  const [hasError, setError] = useState(false);
  const goesOn = useGoesOn((s) => s.goesOn);
  useEffect(() => {
    if (online) useGoesOn.setState({ goesOn: false });
  }, [online]);

  const mayTell = shouldArmNetErrorTimer({ showOnboarding: showsOnboarding, publishStatus });
  const isWaiting = mayTell && !online && !isPaused && !isAtRemedy && !goesOn;
  if (hasError && hasIdentity && !isWaiting) setError(false);
  useEffect(() => {
    if (!hasIdentity || !isWaiting) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const wait = (status: AppStateStatus) => {
      clearTimeout(timer);
      if (status === "active" && !torGetsOn) timer = setTimeout(() => setError(true), PATIENCE_MS);
    };
    if (!hasError) wait(appState.current());
    const stop = appState.onChange((status) => {
      if (status === "active") setError(false); // what broke while the app was away gets its time
      wait(status);
    });
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [hasIdentity, isWaiting, hasError, torGetsOn]);

  const goOn = () => {
    setError(false);
    useGoesOn.setState({ goesOn: true });
  };
  /** `goOn` is for who has been told: what is on the phone can be read without a network. */
  return { hasError, goOn };
}
