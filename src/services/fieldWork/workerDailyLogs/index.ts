export { type LegacyJournalRecoveryNotice, readLegacyJournalRecoveryNotice } from './legacyNotice';
export { mergeWorkerDailyLogs, type WorkerDailyLog } from './merge';
export {
  type FieldActionQueue,
  type NewFieldAction,
  type QueuedFieldAction,
  registerFieldActionQueue,
} from './partners';
export { listQueuedDailyLogs, listSitesOfMonth, type NewDailyLog, recordDailyLog } from './queued';
