import type { SqliteConnection } from '#platform/sqlite';
import { openLiveLedger } from '../liveLedger';
import type { RestoreStagingDependencies } from '../types';
import { createDownload } from './download';
import { createStagingJobs } from './jobs';
import { createStageOperations } from './stageOperations';

export { restoreStagingClient } from './client';

/**
 * The one way into the staging database: the download, and each later stage one bounded step at a time. The ledger of this
 * phone tells whether an earlier restore may still be thrown away.
 */
export function createRestoreStaging(
  db: SqliteConnection,
  { openLedger = openLiveLedger, ...dependencies }: RestoreStagingDependencies,
) {
  const jobs = createStagingJobs(db, dependencies);
  return { ...createDownload(jobs, openLedger), ...createStageOperations(jobs, dependencies.availableBytes) };
}
