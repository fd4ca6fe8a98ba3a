import { createStore } from 'zustand/vanilla';
import { crypto } from '#platform/crypto';
import { type OfficeTime, officeTime } from '@/utils/time';
import { DAILY_LOG_ACTION } from './merge';
import { findFieldActionQueue, type QueuedFieldAction } from './partners';

export interface NewDailyLog {
  projectId: string;
  date?: number;
  weather?: string;
  temperature?: number;
  workDescription?: string;
  issues?: string;
  notes?: string;
  /** Of an entry that was sent off before, and may have been recorded. */
  submission?: {
    operationId: string;
    occurredAt: OfficeTime;
    expectedOwner: { companyId: string; workerId: string };
    /** A refused entry that this one takes the place of. */
    corrects?: string;
  };
}

const NONE = { actions: [] as QueuedFieldAction[], isLoading: true, hasReadFailed: false };

/** The journal entries that this phone has recorded, as far as the queue still holds them. */
export class QueuedDailyLogs {
  readonly store = createStore(() => NONE);
  /** A new one for each worker and session: an answer for an earlier one comes to nothing. */
  private owner = {};

  /** Reads for another worker. Answers the end. */
  show(): () => void {
    const owner = {};
    this.owner = owner;
    this.store.setState(NONE);
    void this.reload().then(() => this.change(owner, { isLoading: false }));
    return () => {
      if (this.owner === owner) this.owner = {};
    };
  }

  /** Answers the operation id. */
  readonly create = async ({ projectId, submission, ...entry }: NewDailyLog): Promise<string> => {
    const occurredAt = submission?.occurredAt ?? officeTime.now();
    const tail = crypto.random().toString(36).slice(2, 12);
    const operationId = submission?.operationId ?? `field_daily_log:${occurredAt.toString(36)}:${tail}`;
    const { date = occurredAt, weather, temperature, workDescription, issues, notes } = entry;
    const recorded = await findFieldActionQueue()?.recordMobileAgentRelease1FieldAction({
      ...(submission && { expectedOwner: submission.expectedOwner, corrects: submission.corrects }),
      operationId,
      idempotencyKey: operationId,
      actionType: DAILY_LOG_ACTION,
      subject: { subjectType: 'site', subjectId: projectId, projectId },
      payload: { date, weather, temperature, workDescription, issues, notes },
      occurredAt,
    });
    if (recorded?.status !== 'recorded') throw new Error('daily_log_not_recorded');
    await this.reload();
    return operationId;
  };

  /** Has the queue delivered, and reads it again. */
  readonly refresh = async (): Promise<void> => {
    const { owner } = this;
    this.change(owner, { isLoading: true });
    try {
      await findFieldActionQueue()?.handleMobileAgentRelease1Wake();
      await this.read(owner);
    } finally {
      this.change(owner, { isLoading: false });
    }
  };

  /** Never rejects. */
  readonly reload = async (): Promise<void> => {
    const { owner } = this;
    await this.read(owner).catch(() => this.change(owner, { hasReadFailed: true }));
  };

  private async read(owner: object): Promise<void> {
    const actions = (await findFieldActionQueue()?.listMobileAgentRelease1FieldActions(DAILY_LOG_ACTION)) ?? [];
    this.change(owner, { actions, hasReadFailed: false });
  }

  private change(owner: object, state: Partial<typeof NONE>): void {
    if (this.owner === owner) this.store.setState(state);
  }
}
