import { useEffect, useRef } from "react";
import { useIsShown } from "./shown";

/** The ways back that are on screen. The last one belongs to what lies on top. */
const steps: (() => void)[] = [];

/** Lets the back key do what a screen's own way back does. Undefined: there is none just now. */
export function useBackStep(goBack: (() => void) | undefined): void {
  const latest = useRef(goBack);
  useEffect(() => {
    latest.current = goBack;
  }, [goBack]);
  const isOffered = useIsShown() && goBack !== undefined;
  useEffect(() => {
    if (!isOffered) return;
    const step = () => latest.current?.();
    steps.push(step);
    return () => {
      steps.splice(steps.indexOf(step), 1);
    };
  }, [isOffered]);
}

/** False: nothing on screen leads back. */
export function takeBackStep(): boolean {
  const step = steps.at(-1);
  step?.();
  return step !== undefined;
}
