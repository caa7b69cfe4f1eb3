/*
 * Leads through the first run as a small state machine: welcome, generating, show, nickname.
 * Pressing generate starts the work in the identity store and opens the generating step, which a
 * timer or a skip ends; enter finishes the run once an identity exists. The identity is read from
 * the store and can arrive after generating has been left, so the later steps have to bear a null
 * one.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useBackStep } from "@/components/backSteps";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { Generating, LONGEST_GENERATION_MS } from "./Generating";
import { NameAndColour } from "./NameAndColour";
import { NewIdentity } from "./NewIdentity";
import { Welcome } from "./Welcome";

interface OnboardingScreenProps {
  onDone: () => void;
  onRestore: () => void;
  dbReady?: boolean;
}

type Stage = "welcome" | "generating" | "show" | "nickname";

const SHORTEST_GENERATION_MS = 2_000;

/** The first run: from nothing to an identity with a name. */
export function OnboardingScreen({ onDone, onRestore, dbReady = true }: OnboardingScreenProps) {
  const { t: translate } = useTranslation();
  const identity = useIdentity((s) => s.identity);
  const [stage, setStage] = useState<Stage>(identity ? "nickname" : "welcome"); // it was cut off
  const [startedAt, setStartedAt] = useState(0);

  // Only the name step has a step to go back to; elsewhere no handler is given.
  useBackStep(stage === "nickname" ? () => setStage("show") : undefined);

  const isDone = stage === "generating" && identity !== null;
  useEffect(() => {
    if (stage !== "generating") return;
    const shownMs = Date.now() - startedAt;
    // The time is counted from startedAt, so setting the timer anew when isDone changes doesn't
    // prolong the step. Done after 500 ms, 2000 - 500 leaves 1500 ms; done after 3000 ms, -1000
    // becomes 0 and the step ends at once. If it isn't done by LONGEST_GENERATION_MS, the next
    // step opens with a null identity.
    const leftMs = (isDone ? SHORTEST_GENERATION_MS : LONGEST_GENERATION_MS) - shownMs;
    const timer = setTimeout(() => setStage("show"), Math.max(0, leftMs));
    return () => clearTimeout(timer);
  }, [stage, isDone, startedAt]);

  const generate = () => {
    if (stage !== "welcome") return;
    setStartedAt(Date.now());
    setStage("generating");
    void usePreferences.getState().set("isNamePending", true);
    useIdentity
      .getState()
      .generate()
      .catch((error: unknown) => {
        // The failure may come after the timer or a skip has moved on, so this returns to the
        // start from whichever step is open.
        setStage("welcome");
        themedAlert(translate("onboarding.generateError"), reasonOf(error));
      });
  };
  const enter = () => {
    const { identity: own, retryPublish } = useIdentity.getState();
    if (!own) return; // it is still being made
    void retryPublish(false, { isAutomatic: true }); // the chats tell when it fails
    onDone();
  };

  switch (stage) {
    case "welcome":
      return <Welcome dbReady={dbReady} onGenerate={generate} onRestore={onRestore} />;
    case "generating":
      return <Generating onSkip={() => setStage("show")} />;
    case "show":
      return <NewIdentity identity={identity} onContinue={() => setStage("nickname")} />;
    case "nickname":
      return <NameAndColour identity={identity} onEnter={enter} />;
  }
}
