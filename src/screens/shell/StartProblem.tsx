import { useTranslation } from "react-i18next";
import { host } from "@/platform/host";
import { Notice } from "./Notice";

/** Shown in place of the app while it can't start. */
export function StartProblem({ state }: { state: "elsewhere" | "failed" }) {
  const { t: translate } = useTranslation();
  const problem = state === "elsewhere" ? "anotherTab" : host;
  return (
    <Notice
      title={translate(`startProblem.${problem}Title`)}
      texts={[translate(`startProblem.${problem}`)]}
    />
  );
}
