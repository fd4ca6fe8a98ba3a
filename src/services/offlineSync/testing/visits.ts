/*
 * Gives the tests short names for the demonstration data and a way to put visits into the phone's
 * ledger and read its outbox back. Visits go through the store's own commits, so that they queue
 * for the server like recorded ones, while the outbox is read with plain SQL.
 */
import { DEMONSTRATION } from '@simulator/backend/demonstration';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { useAuthStore } from '@/store/authStore';
import { toRomaniaDateKey } from '@/utils/romaniaDay';

export const { company: COMPANY } = DEMONSTRATION;
export const { ion: ION, andrei: ANDREI, vasile: VASILE } = DEMONSTRATION.workers;
export const { titan: SITE, aviatiei: OTHER_SITE } = DEMONSTRATION.sites;

export const HOUR = 3_600_000;

export async function outboxRows() {
  const database = await offlineV2SqliteClient.getDb();
  // The type is merely asserted, so the aliases in the query must match its names. The id breaks
  // ties between rows created in the same millisecond.
  return database.all<{
    outboxId: string;
    workerId: string;
    projectId: string;
    state: string;
    retryCount: number;
    errorCode: string | null;
    errorMessage: string | null;
  }>(
    `SELECT outbox_id AS outboxId, worker_id AS workerId, project_id AS projectId, state, retry_count AS retryCount,
        last_error_code AS errorCode, last_error_message AS errorMessage
      FROM outbox_v2 ORDER BY created_at, outbox_id`,
  );
}

export interface Visit {
  workerId: string;
  checkIn: number;
  checkOut: number | null;
}

/** A visit as the phone records it: a check-in, and a check-out unless the worker is still there. Both tell the details. */
export async function recordVisit(
  { workerId = ION, checkIn, checkOut }: Partial<Visit> & Pick<Visit, 'checkIn' | 'checkOut'>,
  details: Record<string, unknown> = {},
): Promise<Visit> {
  // Read at the time of the call, so a test signs in before it records.
  const sessionGeneration = useAuthStore.getState().sessionGeneration;
  const owner = { companyId: COMPANY, workerId, sessionGeneration };
  // Check-in and check-out get an operation and a key of their own, so a second call is a new
  // visit and no repetition.
  const identity = (kind: 'checkin' | 'checkout') => {
    const operationId = generateOperationId(kind);
    return { ...owner, projectId: SITE, operationId, idempotencyKey: `key_${operationId}` };
  };
  const owned = { worker_id: workerId, company_id: COMPANY, project_id: SITE };
  const payload = { ...owned, source: 'mobile', check_in: checkIn, ...details };
  const visit = await offlineV2Store.commitCheckIn({
    ...identity('checkin'),
    projectName: 'Titan',
    checkInTs: checkIn,
    dateKey: toRomaniaDateKey(checkIn),
    payload,
  });
  // The check-in must come first: its result is spread into the check-out and ties the two
  // together. Nine million milliseconds between them make 2.5 hours.
  if (checkOut !== null) {
    await offlineV2Store.commitCheckOut({
      ...identity('checkout'),
      ...visit,
      checkOutTs: checkOut,
      hoursWorked: (checkOut - checkIn) / HOUR,
      payload: { ...payload, check_out: checkOut },
    });
  }
  return { workerId, checkIn, checkOut };
}
