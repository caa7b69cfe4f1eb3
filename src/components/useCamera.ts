import { useEffect, useState } from "react";
import { appState } from "@/platform/appState";
import { type CameraAccess, camera } from "@/platform/camera";
import { withPickingGuard } from "@/platform/pickers/picking";

/** Whether the app may use the camera; null until that is known. */
export function useCamera() {
  const [access, setAccess] = useState<CameraAccess | null>(null);
  useEffect(() => {
    const read = async () => {
      const now = await camera.access().catch(() => "denied" as const);
      // A browser may forget at once what its user has allowed.
      setAccess((before) => (before === "granted" ? before : now));
    };
    void read();
    return appState.onChange((status) => status === "active" && void read()); // from the settings
  }, []);

  const request = async (): Promise<boolean> => {
    const answer = await withPickingGuard(camera.request).catch(() => "denied" as const);
    setAccess(answer);
    return answer === "granted";
  };
  return { access, request };
}
