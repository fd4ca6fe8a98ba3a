import type { SqliteConnection } from '#platform/sqlite';
import type { RecoveryDrafts } from '@/services/attendanceCore/recoveryBridge';
import { readStream } from '../export/streams';
import { type IsCurrent, installKey, OF_INSTALL, type ProjectOwner } from '../scope';

export interface RebaseJob {
  draft_id: string;
  epoch: string;
  /** The last record of the old numbering that the new copy replaces. */
  source_cut_sequence: number;
  phase: 'capturing' | 'frozen' | 'activating' | 'active' | 'abandoned';
  source_index: number;
  after_key: string;
  page_limit: number;
  /** The last record that was sealed into the draft, in the new numbering. */
  wire_sequence: number;
  previous_pack_id: string | null;
  activation_id: string | null;
  revision: number;
}

export interface Rebase {
  db: SqliteConnection;
  owner: ProjectOwner;
  native: RecoveryDrafts;
  isCurrent: IsCurrent;
}

export type RecoveryRebaseResult =
  | { phase: RebaseJob['phase']; draftId: string; sequence: number }
  | { phase: 'owner_changed' | 'deferred' | 'waiting' };

export const OWNER_CHANGED = { phase: 'owner_changed' } as const;

export function readJob({ db, owner }: Rebase): Promise<RebaseJob | null> {
  return db.first(`SELECT * FROM recovery_rebase_jobs_v1 WHERE ${OF_INSTALL}`, installKey(owner));
}

export function resultOf(job: RebaseJob | null): RecoveryRebaseResult {
  if (!job) throw new Error('recovery_draft_missing');
  return { phase: job.phase, draftId: job.draft_id, sequence: job.wire_sequence };
}

export async function presentResult(rebase: Rebase): Promise<RecoveryRebaseResult> {
  return rebase.isCurrent() ? resultOf(await readJob(rebase)) : OWNER_CHANGED;
}

/** False, and nothing changed, when the job is no longer in the phase in which it was read. */
export async function changeJob({ db }: Rebase, job: RebaseJob, fields: Partial<RebaseJob>): Promise<boolean> {
  const assignments = Object.keys(fields).map((column) => `${column} = ?`);
  const { changes } = await db.run(
    `UPDATE recovery_rebase_jobs_v1 SET ${assignments.join(', ')}, revision = revision + 1 WHERE draft_id = ? AND phase = ?`,
    [...Object.values(fields), job.draft_id, job.phase],
  );
  return changes > 0;
}

/** Nothing of the project has changed since the job began. */
export async function isQuiet({ db, owner }: Rebase, job: RebaseJob): Promise<boolean> {
  return (await readStream(db, owner))?.next_sequence === job.source_cut_sequence;
}
