/*
 * Gives the download and the later stages one way to read the job of a restore and to charge for
 * what they write. A job that is read must belong to the same scope and be in a state that its
 * phase allows. Room is checked twice over, on the phone and against what all restores in the file
 * have charged. The owner is checked around the waits, because it can change during any of them.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { findRow } from '@/database/sql';
import { demand, importHash, importInteger, importScopeJson, type RestoreScope } from '@/services/recovery/formats';
import type { RestoreJobProgress, RestoreStageContext, RestoreStagingDependencies } from '../types';
import { RESTORE_ATTENDANCE_RESERVE, RESTORE_STAGING_LIMIT } from './limits';

/**
 * Charged when a restore begins, and therefore the least that a sound job can show.
 */
export const FIRST_CHARGE = 4096;
/**
 * Stays free on top of the reserve, even when nothing is to be written.
 */
const SPARE_BYTES = 65_536;
const INVALID = 'recovery_restore_staging_invalid';

/**
 * Until the list is complete, manifest_hash is the hash reached so far; from then on it equals the
 * source hash of the scope.
 */
export interface RestoreJob {
  identity_json: string;
  phase: RestoreJobProgress['phase'];
  manifest_after: number;
  manifest_hash: string;
  completed_projects: number;
  pack_count: number;
  charged_bytes: number;
}

export interface StagingJobs extends Pick<RestoreStageContext, 'current' | 'digest'> {
  db: SqliteConnection;
  find(scope: RestoreScope): Promise<RestoreJob | null>;
  require(scope: RestoreScope): Promise<RestoreJob>;
  /** Fails where the phone or the staging file lacks the room. Writes nothing. */
  capacity(bytes: number, rewrittenBytes?: number): Promise<void>;
  charge(scope: RestoreScope): RestoreStageContext['charge'];
}

export function toProgress(job: RestoreJob): RestoreJobProgress {
  return {
    phase: job.phase,
    manifestProjects: job.manifest_after,
    completedProjects: job.completed_projects,
    packCount: job.pack_count,
    chargedBytes: job.charged_bytes,
  };
}

export function createStagingJobs(
  db: SqliteConnection,
  { digest, isCurrent, availableBytes }: RestoreStagingDependencies,
): StagingJobs {
  // A check made before an await says nothing about the time after it, so this is called again
  // before writes and before results are handed out.
  const current = () => demand(isCurrent(), 'recovery_owner_changed');

  // Null means only that no such restore was begun. A row with another identity or an impossible
  // state fails, so that nobody takes it for a fresh start.
  async function find(scope: RestoreScope): Promise<RestoreJob | null> {
    const identity = importScopeJson(scope);
    current();
    const job = await findRow<RestoreJob>(db, 'restore_jobs_v1', { restore_id: scope.restoreId });
    current();
    if (!job) return null;
    demand(job.identity_json === identity, 'recovery_restore_import_identity');
    demand(isSound(job, scope), INVALID);
    return job;
  }

  async function capacity(bytes: number, rewrittenBytes = 0): Promise<void> {
    const free = await availableBytes();
    demand(Number.isFinite(free) && free >= 0, 'recovery_restore_storage_unknown');
    // Twice the bytes are asked for, beside what must stay free. For 4,096 bytes that is
    // 268,435,456 + 8,192 + 65,536 = 268,509,184.
    const needed = RESTORE_ATTENDANCE_RESERVE + 2 * (bytes + rewrittenBytes) + SPARE_BYTES;
    demand(free >= needed, 'recovery_restore_storage_reserve');
    // Sums over all restores in the file, not just the present one. Rewritten bytes are left out
    // here, as they only need free space.
    const row = await db.first<{ charged: number }>(
      'SELECT ifnull(sum(charged_bytes), 0) AS charged FROM restore_jobs_v1',
    );
    const charged = row?.charged;
    demand(importInteger(charged) && charged + bytes <= RESTORE_STAGING_LIMIT, 'recovery_restore_storage_limit');
  }

  return {
    db,
    digest,
    current,
    find,
    capacity,
    async require(scope) {
      const job = await find(scope);
      demand(job, 'recovery_restore_import_not_started');
      return job;
    },
    charge: (scope) => async (bytes, rewrittenBytes) => {
      await capacity(bytes, rewrittenBytes);
      current();
      // The database does the addition, so a job row that the caller read earlier cannot undo a
      // charge made since.
      await db.run('UPDATE restore_jobs_v1 SET charged_bytes = charged_bytes + ? WHERE restore_id = ?', [
        bytes,
        scope.restoreId,
      ]);
    },
  };
}

function isSound(job: RestoreJob, { projectCount, sourceHash }: RestoreScope): boolean {
  const {
    phase,
    manifest_after: listed,
    completed_projects: completed,
    pack_count: packs,
    charged_bytes: charged,
  } = job;
  const hasWholeManifest = listed === projectCount && job.manifest_hash === sourceHash;
  // Before the list is complete no pack can have been taken. A phase that is not named here finds
  // no entry and is refused below.
  const isPhaseSound = {
    manifest: completed === 0 && packs === 0,
    packs: hasWholeManifest,
    downloaded: hasWholeManifest && completed === projectCount,
  };
  return (
    [listed, completed, packs, charged].every(importInteger) &&
    charged >= FIRST_CHARGE &&
    charged <= RESTORE_STAGING_LIMIT &&
    listed <= projectCount &&
    completed <= projectCount &&
    importHash(job.manifest_hash) &&
    isPhaseSound[phase] === true
  );
}
