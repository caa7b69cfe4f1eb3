import { useTranslation } from "react-i18next";
import { useIdentity } from "@/store/identity";
import { Notice } from "../shell/Notice";
import { ChatPage } from "./ChatPage";

/** A plain page on which two phones talk. The real screens take its place. */
export function FirstScreen() {
  const identity = useIdentity((s) => s.identity);
  const isLoading = useIdentity((s) => !s.hydrated || s.status === "loading");
  const hasFailed = useIdentity((s) => s.error !== null);

  if (identity) return <ChatPage identity={identity} />;
  if (isLoading) return null;
  return hasFailed ? <LoadFailed /> : <Welcome />;
}

/** Never offers a new identity: it would take the place of the one that couldn't be read. */
function LoadFailed() {
  const { t: translate } = useTranslation();
  const hydrate = useIdentity((s) => s.hydrate);
  return (
    <Notice
      title={translate("onboarding.loadFailedTitle")}
      texts={[translate("onboarding.loadFailedDesc")]}
      action={{ label: translate("onboarding.retryBtn"), onPress: () => void hydrate() }}
    />
  );
}

function Welcome() {
  const { t: translate } = useTranslation();
  const generate = useIdentity((s) => s.generate);
  const isBusy = useIdentity((s) => s.status === "generating");
  const create = () => void generate().catch(() => {}); // the store keeps the reason
  return (
    <Notice
      title={translate("onboarding.tagline")}
      texts={[translate("onboarding.lead")]}
      action={{ label: translate("onboarding.generateBtn"), onPress: create, disabled: isBusy }}
    />
  );
}
