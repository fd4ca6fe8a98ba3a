/*
 * Stores one page of projects together with the progress that belongs to it, in a single
 * transaction. The caller reads the progress, does its slow work outside, and passes in the text
 * it had read, which shows whether the page still fits.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { readSchemaMeta, writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { errorText } from '@/utils/errorText';
import { addStream } from '../export/streams';
import { demand, type RecoveryScope } from '../formats';
import type { IsCurrent } from '../scope';

export interface ProjectsStep {
  db: SqliteConnection;
  owner: RecoveryScope;
  isCurrent: IsCurrent;
}

interface ProjectsPage {
  name: 'recovery_assignment_inventory' | 'recovery_inventory';
  projectIds: string[];
  key: string;
  /** The progress as it was stored when the step began. */
  before: string | null;
  progress: object;
}

/** Gives each project a stream and moves the progress on, unless somebody else has moved it meanwhile. */
export async function commitProjects(
  { db, owner, isCurrent }: ProjectsStep,
  { name, projectIds, key, before, progress }: ProjectsPage,
): Promise<'written' | 'stale' | 'owner_changed'> {
  const ownerChanged = `${name}_owner_changed`;
  try {
    return await runAtomicTransaction(db, `${name}_page`, async () => {
      if (!isCurrent()) return 'owner_changed';
      // The exact text is compared, so any progress written meanwhile makes this page stale before
      // a stream is added.
      if ((await readSchemaMeta(db, key)) !== before) return 'stale';
      for (const projectId of projectIds) await addStream(db, { ...owner, projectId });
      const text = JSON.stringify(progress);
      if (text !== before) await writeSchemaMeta(db, key, text);
      // The owner may change during the writes. Returning would commit them; throwing undoes them,
      // and the catch below turns this one error back into a result.
      demand(isCurrent(), ownerChanged);
      return 'written';
    });
  } catch (error) {
    if (errorText(error).endsWith(`: ${ownerChanged}`)) return 'owner_changed';
    throw error;
  }
}
