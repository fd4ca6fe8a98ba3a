/*
 * Settles for which worker and company a pass works, and keeps the records that this was read
 * from, so that the pass goes on with the same ones. fingerprintOf then turns the seed into a text
 * that stays equal as long as the local state does.
 */
import { onlyOne } from '@/services/offlineSync/nativeRoad/scope';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { type LocalRecords, ownedBy, readLocalRecords } from './localRecords';

export type WorkerIdSource =
  'authenticated' | 'persisted_active_session' | 'offlinev2_open_row' | 'legacy_open_row' | 'anonymous';

/** For whom a pass works, and the records from which that was found. */
export interface ConvergenceRunSeed extends LocalRecords {
  effectiveCompanyId: string | null;
  effectiveWorkerId: string;
  effectiveWorkerIdSource: WorkerIdSource;
}

export async function readRunSeed(): Promise<ConvergenceRunSeed> {
  const signedIn = resolveCriticalTelemetryContext();
  const records = await readLocalRecords();
  const { openEntries } = records.offlineV2Snapshot;

  const candidates: [WorkerIdSource, string | null][] = [
    ['authenticated', signedIn.workerId ?? null],
    ['persisted_active_session', records.activeSession?.workerId ?? null],
    ['offlinev2_open_row', onlyOne(openEntries.map(({ workerId }) => workerId))],
    ['legacy_open_row', onlyOne(records.legacyOpenEntries.map(({ worker_id }) => worker_id))],
  ];
  // The order of the list is the ranking: the signed-in worker comes before the pointer's, and the
  // pointer's before those of open rows.
  const [source, workerId] = candidates.find(([, id]) => id !== null) ?? ['anonymous' as const, null];
  const effectiveWorkerId = workerId ?? 'anonymous_worker';
  // Without a signed-in company, the open visits of this worker may still name one.
  const companies = ownedBy(openEntries, { workerId: effectiveWorkerId }).map(({ companyId }) => companyId);
  return {
    ...records,
    effectiveCompanyId: signedIn.companyId ?? onlyOne(companies),
    effectiveWorkerId,
    effectiveWorkerIdSource: source,
  };
}

/** Names the local state that a pass sets out to repair. */
export function fingerprintOf(seed: ConvergenceRunSeed): string {
  const { effectiveCompanyId: companyId, effectiveWorkerId: workerId, activeSession, offlineV2Snapshot } = seed;
  const anchor = activeSession?.offlineV2EntryId ?? activeSession?.localEntryId ?? activeSession?.projectId ?? 'none';
  const open = ownedBy(offlineV2Snapshot.openEntries, { companyId, workerId }).map(({ entryId }) => entryId);
  // Sorted, so the order of the rows does not matter: company c1, worker w1, a pointer to e2 and
  // open entries e2 and e1 give "c1:w1:e2:e1,e2".
  return [companyId ?? 'unscoped', workerId, anchor, open.sort().join(',') || 'no_open_entries'].join(':');
}
