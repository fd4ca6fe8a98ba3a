/*
 * Drives recovery in the process of a simulated phone: it signs a worker in, records visits in the
 * ledger, runs the service until the copy settles and reads the rows that the copy should hold.
 * The service, the auth store and the database client are shared by the whole process. Sign in
 * before copying, because the copying loop takes its worker from the auth store.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { RECOVERY_EXPORT_SOURCES, recoveryRecordJson } from '@/database/offlineV2/schema/recoveryExport';
import { COMPANY, HOUR, ION, recordVisit } from '@/services/offlineSync/testing/visits';
import { useAuthStore } from '@/store/authStore';
import { attendanceRecoveryService } from '../attendanceRecoveryService';
import { toPackRow } from '../export/packRow';
import { countChanges } from '../export/streams';
import type { RecoveryRow } from '../formats';

/** Rows under "table/id". */
export type Rows = Record<string, RecoveryRow>;

export interface Session {
  workerId: string;
  sessionToken: string;
}

/**
 * Grows with each sign-in, so that even the same worker gets a new sessionGeneration.
 */
let signIns = 0;

export function signIn({ workerId, sessionToken }: Session): void {
  const user = { id: workerId, workerId, companyId: COMPANY } as never;
  signIns += 1;
  useAuthStore.setState({
    isAuthenticated: true,
    isLoading: false,
    user,
    workerId,
    sessionToken,
    sessionGeneration: signIns,
  });
}

/** Finished visits of odd lengths, the last of which ended some hours ago. */
export async function recordVisits(count: number, workerId: string = ION): Promise<void> {
  const now = clock.now();
  for (let before = count; before > 0; before -= 1) {
    // With a count of 2 the visits begin 6 and 4 hours before now, oldest first, and last an hour
    // plus 14002 and 7001. They stay apart as long as before * 7001 is less than HOUR.
    const checkIn = now - (before + 1) * 2 * HOUR;
    await recordVisit({ workerId, checkIn, checkOut: checkIn + HOUR + before * 7001 });
  }
}

/** One run of the service, and the upload that it wakes. */
export async function runRecovery(): Promise<void> {
  await new Promise<void>((ended) => {
    // The listener is in place before the kick, and the first status notice ends the wait.
    const stop = attendanceRecoveryService.subscribeStatus(() => {
      stop();
      ended();
    });
    attendanceRecoveryService.kick();
  });
  await phone.attendanceCore.uploadsSettled();
}

/** Runs until the backend has verified all that the phone holds and no rebase is under way. */
export async function copyEverything(): Promise<void> {
  const db = await offlineV2SqliteClient.getDb();
  const owner = { companyId: COMPANY, workerId: useAuthStore.getState().workerId! };
  let before = '';
  for (let runs = 0; runs < 500; runs += 1) {
    await runRecovery();
    const status = await attendanceRecoveryService.readStatus();
    const archive = status.kind === 'ready' ? status.archive : null;
    const jobs = await db.all('SELECT revision FROM recovery_rebase_jobs_v1');
    const baseline = await db.all('SELECT * FROM recovery_export_baselines_v1');
    // Takes in rebase jobs, baselines and change counts as well, since the archive alone could
    // look complete while those still move.
    const state = JSON.stringify([archive, jobs, baseline, await countChanges(db, owner)]);
    // Two successive runs must leave the same state, so this takes at least two runs. Without a
    // ready status it goes on until the 500 runs are used up and throws.
    if (state === before && archive?.status === 'complete' && !archive.newerDataPending) return;
    before = state;
  }
  throw new Error(`The copy was never complete: ${before}`);
}

/** What a whole copy of the worker's ledger must hold. */
export async function exportedRows(workerId: string = ION): Promise<Rows> {
  const db = await offlineV2SqliteClient.getDb();
  const rows: Rows = {};
  for (const source of RECOVERY_EXPORT_SOURCES) {
    const found = await db.all<{ id: string; text: string }>(
      `SELECT ${source.keyColumn} AS id, ${recoveryRecordJson(source, 'r')} AS text FROM ${source.table} r WHERE worker_id = ?`,
      [workerId],
    );
    // The keys have the form that replay gives its rows, so the two results can be compared
    // directly.
    for (const { id, text } of found) rows[`${source.table}/${id}`] = toPackRow(text);
  }
  return rows;
}
