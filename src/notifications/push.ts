/** Everything that the phone shows of the app outside its screens. */

export { syncAppBadge, totalUnreadFrom } from "./push/badge";
export {
  dismissGroupCallNotification,
  dismissIncomingCallNotification,
  dismissSilentGroupCalls,
  hideIncomingCallNotification,
  showGroupCallChannelNotification,
  showIncomingCallNotification,
  showMissedCallNotification,
} from "./push/calls";
export {
  dismissChannelPosts,
  isChannelMuted,
  setChannelMuted,
  showChannelPostNotification,
} from "./push/channelPosts";
export {
  type NotificationData,
  type NotificationOpenTarget,
  resolveNotificationOpenTarget,
} from "./push/data";
export {
  dismissNotificationsForChat,
  dismissNotificationsOfGone,
  showIncomingNotifications,
} from "./push/messages";
export { getActiveChatNotificationId, setActiveChatNotificationId } from "./push/openChat";
export { setNotificationOpenChatHandler } from "./push/openTarget";
export {
  areNotificationsBlocked,
  getLastApnsToken,
  registerForPush,
  requestNotificationPermission,
  unregisterPush,
} from "./push/registration";
export { showCriticalSecurityNotification } from "./push/security";
export { withdrawNotifications, withdrawNotificationsFrom } from "./push/withdrawal";
