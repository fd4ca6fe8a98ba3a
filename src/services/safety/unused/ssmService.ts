/*
 * Fetches a worker's training status, keeps the last one on the phone and derives alerts and
 * reminders from it. Each public path runs through one wrapper that reports a failure and gives a
 * fallback instead: the stored status for a fetch, null for a cache read, an empty list for
 * derived items. The storage key holds the worker's id, so one worker is never shown another's
 * status.
 */
import { keyValue } from '#platform/keyValue';
import { network } from '#platform/network';
import { convex } from '@/services/foundation/convex';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { errorText } from '@/utils/errorText';
import { officeTime } from '@/utils/time';
import {
  alertsOf,
  remindersOf,
  type SSMAlert,
  type TrainingReminder,
  type WorkerTrainingStatus,
} from './trainingStatus';

async function orElse<Answer>(work: () => Promise<Answer>, context: object, fallback: () => Answer | Promise<Answer>) {
  try {
    // Awaited here, because a promise returned as it is would reject outside this try.
    return await work();
  } catch (error) {
    errorReportingService.captureException(error instanceof Error ? error : new Error(errorText(error)), context);
    // Nothing catches a failure of the fallback itself, so it has to be one that does not reject.
    return fallback();
  }
}

/** A worker's safety trainings, and the last that was known of them where the server cannot be asked. Never rejects. */
export class SSMService {
  getWorkerSSMStatus(workerId: string): Promise<WorkerTrainingStatus | null> {
    const key = `@ssm_training_status_${workerId}`;
    const cached = () => this.getCachedData<WorkerTrainingStatus>(key);
    const ask = async () => {
      const { isConnected, isInternetReachable } = await network.fetch();
      // An unknown connection counts as offline, but unknown reachability does not: the server is
      // still asked.
      if (isConnected !== true || isInternetReachable === false) return cached();
      const status = await convex.query<WorkerTrainingStatus | null>('ssm:getWorkerTrainingStatus', { workerId });
      // An empty answer is returned as it is, and the stored status stays for the next time
      // offline. A failed write is reported and does not cost the caller the fresh status.
      if (status) await this.cacheData(key, status);
      return status;
    };
    return orElse(ask, { context: 'ssm_worker_status', workerId }, cached);
  }

  getWorkerSSMAlerts(workerId: string): Promise<SSMAlert[]> {
    return this.derive(workerId, 'ssm_worker_alerts', (status) => alertsOf(status, workerId));
  }

  getTrainingReminders(workerId: string): Promise<TrainingReminder[]> {
    return this.derive(workerId, 'ssm_training_reminders', (status) => remindersOf(status, officeTime.now()));
  }

  cacheData(key: string, value: unknown): Promise<void> {
    const write = () => keyValue.setItem(key, JSON.stringify(value));
    return orElse(write, { context: 'ssm_cache_write', key }, () => undefined);
  }

  /** Of any age. */
  getCachedData<Value>(key: string): Promise<Value | null> {
    // A missing entry is read as the text 'null' and so gives null without an error report.
    const read = async () => JSON.parse((await keyValue.getItem(key)) ?? 'null') as Value | null;
    return orElse(read, { context: 'ssm_cache_read', key }, () => null);
  }

  private derive<Item>(workerId: string, context: string, itemsOf: (status: WorkerTrainingStatus) => Item[]) {
    const read = async () => {
      // Null means nothing is known, so no items are derived. An empty list therefore does not
      // prove that the trainings are in order.
      const status = await this.getWorkerSSMStatus(workerId);
      return status ? itemsOf(status) : [];
    };
    return orElse(read, { context, workerId }, () => []);
  }
}

export const ssmService = new SSMService();
