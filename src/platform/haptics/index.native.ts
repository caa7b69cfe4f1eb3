import {
  ImpactFeedbackStyle,
  impactAsync,
  NotificationFeedbackType,
  notificationAsync,
} from "expo-haptics";
import type { Haptics } from "./types";

const ignore = () => {};

export const haptics: Haptics = {
  impact(strength) {
    const style = strength === "light" ? ImpactFeedbackStyle.Light : ImpactFeedbackStyle.Heavy;
    impactAsync(style).catch(ignore);
  },
  success() {
    notificationAsync(NotificationFeedbackType.Success).catch(ignore);
  },
};
