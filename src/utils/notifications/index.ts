export { resetBadgeCount, setupBadgeResetOnForeground } from './badge';
export { ensureNotificationChannels, NOTIFICATION_CHANNELS, type NotificationChannelId } from './channels';
export { getInstalledAppName } from './installedAppName';
export { applyNoticePlan, type PlannedNotice } from './planned';
export { dismissLegacyMaxShiftCheckoutNotifications, dismissWorkerFeedNotifications } from './removals';
export {
  cancelAndDismissNotification,
  cancelScheduledNotificationsByType,
  dismissNotificationsByType,
  replaceNotification,
} from './replaceable';
export { getNotifications, typeOf } from './service';
export { buildTrackingHealthBody, buildTrackingHealthTitle } from './trackingHealthTexts';
