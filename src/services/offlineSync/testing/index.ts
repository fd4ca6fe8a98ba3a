import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ConvexClient } from 'convex/browser';
import { clock } from '#platform/clock';
import { webSocket } from '#platform/webSocket';
import { type Backend, createBackend, DEMONSTRATION } from '../../../../simulator/backend';
import { offlineV2SqliteClient, offlineV2Store } from '../../../database/offlineV2';
import { useAuthStore } from '../../../store/authStore';
import { toRomaniaDateKey } from '../../../utils/romaniaDay';
import { convex, createBackendClient } from '../../convex';
import { OfflineSyncService } from '../../offlineSyncService';
import { generateOperationId } from '../../reliability';
import { BACKEND_PORT } from './backendAddress';

export const { company: COMPANY } = DEMONSTRATION;
export const { ion: ION, andrei: ANDREI, vasile: VASILE } = DEMONSTRATION.workers;
export const SITE = DEMONSTRATION.sites.titan;
export const OTHER_SITE = DEMONSTRATION.sites.aviatiei;

export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;

/** Only the limit for calls that change something on the server is this long. */
const BACKEND_CALL_LIMIT = 15_000;

/**
 * The engine on the phone's real ledger, against a real deployment. Time passes when the test says so, and nobody waits
 * long for an answer that does not come.
 */
export function withSyncEngine() {
  let backend: Backend;
  const folder = mkdtempSync(join(tmpdir(), 'sync-backend-'));
  const time = { passed: 0, callLimitMs: 400 };
  const setTimer = clock.setTimeout;
  // The shared client never ends its connection, which would keep the test's process alive.
  let connected: ConvexClient | null = null;

  beforeAll(async () => {
    backend = await createBackend({ folder, clock, port: BACKEND_PORT });
    Object.assign(
      convex,
      createBackendClient(() => {
        connected = new ConvexClient(backend.address, { webSocketConstructor: webSocket });
        return connected;
      }),
    );
  });
  afterAll(async () => {
    await connected?.close();
    await offlineV2SqliteClient.destroy();
    await backend.close();
    rmSync(folder, { recursive: true });
  });
  beforeEach(async () => {
    for (const method of ['error', 'warn', 'log'] as const) jest.spyOn(console, method).mockImplementation();
    jest.spyOn(clock, 'now').mockImplementation(() => Date.now() + time.passed);
    jest
      .spyOn(clock, 'setTimeout')
      .mockImplementation((run, delayMs) => setTimer(run, delayMs === BACKEND_CALL_LIMIT ? time.callLimitMs : delayMs));
    backend.controls.liftFault();
    await offlineV2Store.clearAllData();
  });
  afterEach(() => jest.restoreAllMocks());

  return { backend: () => backend, time };
}

/** An engine of its own, whose neighbouring groups only note what they are told. */
export function createEngine() {
  const engine = new OfflineSyncService();
  engine.updatePendingCounts = jest.fn(async () => undefined);
  engine.notifyOfflineV2NeedsReview = jest.fn(async () => undefined);
  engine.normalizeComplianceAlerts = jest.fn(() => []);
  engine.replayOfflineV2DeadLetter = jest.fn(async () => 0);
  return engine;
}

export async function outboxRows() {
  const database = await offlineV2SqliteClient.getDb();
  return database.all<{
    outboxId: string;
    workerId: string;
    state: string;
    retryCount: number;
    errorCode: string | null;
    errorMessage: string | null;
  }>(
    `SELECT outbox_id AS outboxId, worker_id AS workerId, state, retry_count AS retryCount,
        last_error_code AS errorCode, last_error_message AS errorMessage
      FROM outbox_v2 ORDER BY created_at, outbox_id`,
  );
}

export interface Visit {
  workerId: string;
  checkIn: number;
  checkOut: number | null;
}

/** A visit as the phone records it: a check-in, and a check-out unless the worker is still there. */
export async function recordVisit(
  { workerId = ION, checkIn, checkOut }: Partial<Visit> & Pick<Visit, 'checkIn' | 'checkOut'>,
  { source = 'mobile' }: { source?: string } = {},
): Promise<Visit> {
  const sessionGeneration = useAuthStore.getState().sessionGeneration;
  const owner = { companyId: COMPANY, workerId, sessionGeneration };
  const identity = (kind: 'checkin' | 'checkout') => {
    const operationId = generateOperationId(kind);
    return { ...owner, projectId: SITE, operationId, idempotencyKey: `key_${operationId}` };
  };
  const payload = { worker_id: workerId, company_id: COMPANY, project_id: SITE, source, check_in: checkIn };
  const visit = await offlineV2Store.commitCheckIn({
    ...identity('checkin'),
    projectName: 'Titan',
    checkInTs: checkIn,
    dateKey: toRomaniaDateKey(checkIn),
    payload,
  });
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
