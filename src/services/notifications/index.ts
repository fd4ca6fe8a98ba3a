export {
  handleNotificationEngineError,
  tellNews,
} from './engine';
export { captureFeedOwner, isFeedOwner, notificationFeed } from './feed';
export { dataOfFeedItem, type RouteParams, screenOfFeedItem } from './kinds';
export { notifyNew, postNews } from './poster';
export {
  receiptTargetFromPushData,
  recordNotificationOpened,
  registerAgentOpenedRecorder,
  syncEarlierReads,
} from './receipts';
export type { SourceAnswers } from './sourceRows';
export { followNotificationTaps } from './tapListener';

export type { NewNotification, NotificationReceiptTarget, WorkerNotification } from './types';
