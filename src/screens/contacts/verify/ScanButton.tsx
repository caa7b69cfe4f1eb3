import { useTranslation } from "react-i18next";
import type { ButtonProps } from "@/components/Button";
import { GhostButton } from "@/components/GhostButton";
import { useCamera } from "@/components/useCamera";

/** The code of the other says the same as the words, and needs no reading out. */
export function ScanButton(props: Pick<ButtonProps, "t" | "onPress" | "style">) {
  const { t: translate } = useTranslation();
  const { access } = useCamera();
  return (
    <GhostButton
      {...props}
      label={translate("verify.scanQR")}
      aria-label={translate("verify.scanPeer")}
      disabled={access === "absent"}
    />
  );
}
