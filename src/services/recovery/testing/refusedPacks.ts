/*
 * Walks each export stream in the ledger from its start, builds a pack of each page and validates
 * it as a restore would. It uploads nothing, and an empty answer means that no pack was refused.
 */
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { errorText } from '@/utils/errorText';
import { readRecoveryExportPackPage } from '../export/packPage';
import { buildPack, validateRecoveryPack } from '../formats';

/** Makes packs of every change that the ledger has seen, and tells of those that a restore would refuse. */
export async function findRefusedPacks(): Promise<string[]> {
  const db = await offlineV2SqliteClient.getDb();
  const projects = await db.all<{ companyId: string; workerId: string; projectId: string }>(
    'SELECT company_id AS companyId, worker_id AS workerId, project_id AS projectId FROM recovery_export_streams_v1',
  );
  const refusals: string[] = [];
  for (const project of projects) {
    const stream = { ...project, installKeyId: 'key', source: 'offline_v2', epoch: 'epoch' } as const;
    let before = null as Awaited<ReturnType<typeof readRecoveryExportPackPage>>;
    for (;;) {
      // Each page starts from where the last one ended, the first from 0. The walk ends when there
      // is no further page.
      const page = await readRecoveryExportPackPage(db, stream, before?.toSequence ?? 0);
      if (!page) break;
      try {
        validateRecoveryPack(buildPack(stream, page, before && '0'.repeat(64)), before?.baselineCompleteSequence);
      } catch (error) {
        refusals.push(`${errorText(error)} in ${project.projectId}, ${page.fromSequence} to ${page.toSequence}`);
      }
      // Moves on after a refusal too, so one bad pack does not hide later ones.
      before = page;
    }
  }
  return refusals;
}
