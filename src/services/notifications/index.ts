export {
  dismissNoticesOfOthers,
  getNotificationEngineSessionErrorCode,
  handleNotificationEngineError,
  tellNews,
} from './engine';
export { captureFeedOwner, isFeedOwner, notificationFeed } from './feed';
export { notifyNew, postNews } from './poster';
export {
  receiptTargetFromPushData,
  recordNotificationOpened,
  registerAgentOpenedRecorder,
  syncNotificationRead,
} from './receipts';
export type { SourceAnswers } from './sourceRows';
export { followNotificationTaps } from './tapListener';
export type { RouteParams } from './tapRouter';
export type { NewNotification, NotificationReceiptTarget, WorkerNotification } from './types';
