import type { ComponentType } from "react";

export interface ProfileSwitchOverlayProps {
  visible: boolean;
  onClose: () => void;
  onCreateProfile: () => void;
}

let overlay: ComponentType<ProfileSwitchOverlayProps> | null = null;

/** The overlay belongs to the profile screens, which stand above the tab bar. */
export function registerProfileSwitchOverlay(
  component: ComponentType<ProfileSwitchOverlayProps>,
): void {
  overlay = component;
}

export const profileSwitchOverlay = () => overlay;
