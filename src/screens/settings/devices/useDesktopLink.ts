/*
 * Takes the user from the scanner to a linked desktop: permission for the camera, reading the
 * code, asking about the desktop, then linking it. A readable code becomes the pending link, which
 * the dialog shows; an unreadable one becomes the fault text. `onSettled` is called after each
 * attempt that ends while the screen is still there.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { themedAlert } from "@/components/themedAlert";
import { useCamera } from "@/components/useCamera";
import { useMounted } from "@/components/useMounted";
import { linkDesktop } from "@/socket/linkedDevices";
import { useIdentity } from "@/store/identity";
import { type DesktopLinkQr, parseDesktopLinkQr } from "./desktopLinkQr";
import { faultText } from "./faultText";

/** From the code on a desktop's screen to the desktop that has the identity. */
export function useDesktopLink(onSettled: () => void) {
  const { t: translate } = useTranslation();
  const { request } = useCamera();
  const [isScanning, setScanning] = useState(false);
  const [pendingLink, setPendingLink] = useState<DesktopLinkQr | null>(null);
  const [isLinking, setLinking] = useState(false);
  const [fault, setFault] = useState<string | null>(null);
  const mounted = useMounted();

  const handleOpenScanner = async () => {
    if (!(await request())) return themedAlert(translate("scanQR.permNeededTitle"));
    setFault(null);
    setScanning(true);
  };

  /** The camera goes on reporting what it sees. */
  const readCode = (text: string) => {
    // Without this, a second reading could replace the desktop that the user is being asked about.
    if (!isScanning || pendingLink || isLinking) return;
    setScanning(false);
    const code = parseDesktopLinkQr(text);
    // The parser gives either a text key or the code itself, so a string means that it was
    // refused.
    if (typeof code === "string") setFault(translate(code));
    else setPendingLink(code);
  };

  const handleCancelLink = () => {
    setPendingLink(null);
    setFault(null);
  };

  const handleConfirmLink = async () => {
    const { identity } = useIdentity.getState();
    if (!pendingLink || !identity || isLinking) return;
    setLinking(true);
    setFault(null);
    // Both outcomes become a value, null or a text, so a refusal doesn't leave the busy mark set.
    const failure = await linkDesktop(identity, pendingLink.pubKey).then(
      () => null,
      (error: unknown) => faultText(error, translate),
    );
    // The screen may have been left while linking; then there is no state to update.
    if (!mounted.current) return;
    onSettled(); // after a failure, too: the desktop may have the keys
    setFault(failure);
    setLinking(false);
    setPendingLink(null);
  };

  return {
    isScanning,
    closeScanner: () => setScanning(false),
    readCode,
    pendingLink,
    isLinking,
    fault,
    handleOpenScanner,
    handleCancelLink,
    handleConfirmLink,
  };
}
