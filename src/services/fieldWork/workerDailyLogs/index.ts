export { type LegacyJournalRecoveryNotice, readLegacyJournalRecoveryNotice } from './legacyNotice';
export { mergeWorkerDailyLogs, type WorkerDailyLog } from './merge';
export {
  type FieldActionQueue,
  type NewFieldAction,
  type QueuedFieldAction,
  registerFieldActionQueue,
} from './partners';
export { listQueuedDailyLogs, type NewDailyLog, recordDailyLog } from './queued';
