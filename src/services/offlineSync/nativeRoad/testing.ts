import '@simulator/testing/buildSettings';
import {
  FAR_AWAY,
  HOUR,
  MINUTE,
  MORNING,
  type PhoneWithCore,
  SITE_A,
  WORKER,
  workingPhone,
} from '@simulator/testing/attendanceCore';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { prepareOfficialAttendanceTables } from '@/database/offlineV2/officialAttendanceMirrorRepository/schema';
import { onBoard, sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { OfflineSyncService } from '../offlineSyncService';

export const DAN = { companyId: WORKER.companyId, workerId: 'dan', sessionGeneration: 4 };

export const CAME = MORNING + HOUR;

/**
 * A signed-in worker on a phone with the native core on board and the real ledger. Time is the phone's: it passes only
 * when the test says so. The test file itself puts `attendanceCorePort` in the place of the platform's port.
 */
export function withNativeAttendance() {
  const setTimer = clock.setTimeout;
  const current = {} as { phone: PhoneWithCore };

  beforeAll(sessionStoreStarted);
  beforeEach(async () => {
    current.phone = await workingPhone();
    onBoard.phone = current.phone;
    onBoard.replaced = {};
    jest.spyOn(console, 'info').mockImplementation();
    jest.spyOn(clock, 'now').mockImplementation(() => current.phone.now);
    // Pauses of a quarter of a second and less are not waited for.
    jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => setTimer(run, delayMs <= 250 ? 0 : delayMs));
    signIn();
    await offlineV2Store.clearAllData();
    await keyValue.multiRemove(await keyValue.getAllKeys());
  });
  afterEach(() => jest.restoreAllMocks());
  afterAll(async () => {
    await releaseRuntimeEvidenceService.flush('test');
    await offlineV2SqliteClient.destroy();
  });
  return current;
}

/** An engine of its own, whose counts nobody reads. */
export function createEngine(): OfflineSyncService {
  return Object.assign(new OfflineSyncService(), { updatePendingCounts: jest.fn(async () => undefined) });
}

export function goTo(phone: PhoneWithCore, place: typeof FAR_AWAY, until: number): void {
  phone.place = place;
  phone.core.surroundingsChanged();
  phone.passUntil(until);
}

/** The worker comes at `CAME` and stays for eight hours. */
export function work(phone: PhoneWithCore): void {
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 8 * HOUR);
  goTo(phone, FAR_AWAY, CAME + 8 * HOUR + 30 * MINUTE);
}

export async function visitsInLedger() {
  const database = await offlineV2SqliteClient.getDb();
  return await database.all<{
    workerId: string;
    projectId: string;
    checkIn: number;
    checkOut: number | null;
    state: string | null;
    operations: string;
  }>(
    `SELECT worker_id AS workerId, project_id AS projectId, check_in_ts AS checkIn, check_out_ts AS checkOut,
        operational_state AS state,
        (SELECT group_concat(event_type) FROM (SELECT event_type FROM outbox_v2 o WHERE o.entry_id = e.entry_id
          ORDER BY rowid)) AS operations
      FROM time_entries_v2 e ORDER BY check_in_ts`,
  );
}

/** As the copy of the official entries has it once the phone has asked for them. */
export async function copyOfficialEntry(entryId: string, entry: object): Promise<void> {
  const database = await offlineV2SqliteClient.getDb();
  await prepareOfficialAttendanceTables(database);
  await database.run(
    `INSERT OR REPLACE INTO official_attendance_progress (scope_key, company_id, worker_id, server_scope, session_hash,
        protocol, checkpoint, revision, phase, complete, recent_from, verified_at, updated_at)
      VALUES ('', ?, ?, '', '', 2, '', 1, 'idle', 1, 0, 0, 0)`,
    [WORKER.companyId, WORKER.workerId],
  );
  await database.run(
    `INSERT OR REPLACE INTO official_attendance_mirror (scope_key, entry_id, revision, fingerprint, kind, body_json,
        updated_at)
      VALUES ('', ?, 1, '', 'row', ?, 0)`,
    [entryId, JSON.stringify(entry)],
  );
}
