/*
 * Times two parts of the recovery export: a cycle that finds nothing to do, on 50,000 visits
 * against 500, and the capture of a full baseline page at the end of the large ledger against one
 * at its start. Both depend on the row of recovery_export_baselines_v1 that idleCycleOn inserts
 * and baselinePageAfter moves. The idle cycles are timed first, before that row is set back.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { attendanceCoreModule as core } from '@/services/attendanceCore/module';
import { runAttendanceRecoveryCycle } from '@/services/recovery/cycle';
import { captureRecoveryBaselinePage } from '@/services/recovery/export/baseline';
import { countChanges } from '@/services/recovery/export/streams';
import { compare, type Measure } from './compare';
import { OWNER, openLedgerWith } from './ledger';

const { companyId, workerId } = OWNER;
const owner = { companyId, workerId, installKeyId: 'key' };

/** A cycle on a ledger whose every change the native core already has. */
async function idleCycleOn(db: SqliteConnection) {
  await db.run('INSERT INTO recovery_export_baselines_v1 (company_id, worker_id, source_index) VALUES (?, ?, 4)', [
    companyId,
    workerId,
  ]);
  await captureRecoveryBaselinePage(db, owner);
  // Counted after the capture, so that the cursor given to the cycle also covers whatever the
  // capture may have added.
  const afterSequence = await countChanges(db, owner);
  return {
    async run() {
      const { staged, failed } = await runAttendanceRecoveryCycle({
        db,
        owner,
        isCurrent: () => true,
        randomId: () => 'epoch',
        drafts: core.recoveryDrafts(),
        inventory: core.recoveryInventory(),
        coverage: core.recoveryLocalCoverage(),
        native: { cursor: async () => ({ afterSequence }), stage: core.stageRecoveryPack },
      });
      // A cycle that stages or fails does other work than the one to be timed, so it ends the
      // bench.
      if (staged + failed > 0) throw new Error('The cycle was not idle');
    },
  };
}

function baselinePageAfter(db: SqliteConnection, key: string) {
  return {
    async run() {
      // Sets the position anew for each capture; otherwise a second run would go on from where the
      // first one ended. Without the row from idleCycleOn this would update nothing.
      await db.run('UPDATE recovery_export_baselines_v1 SET source_index = 0, after_project = ?, after_key = ?', [
        OWNER.projectId,
        key,
      ]);
      if ((await captureRecoveryBaselinePage(db, owner)).captured !== 200) throw new Error('The page was not full');
    },
  };
}

export async function measureRecovery(): Promise<Measure[]> {
  const [full, small] = [await openLedgerWith(50_000), await openLedgerWith(500)];
  const idle = await compare(await idleCycleOn(full), await idleCycleOn(small), 200);
  // Skipping 200 ids from the end gives the one after which exactly a full page of 200 remains.
  // The ids are ordered as text, so session_9999 comes after session_50000.
  const beforeLast = await full.first<{ id: string }>(
    'SELECT session_id AS id FROM sessions ORDER BY 1 DESC LIMIT 1 OFFSET 200',
  );
  const pages = await compare(baselinePageAfter(full, beforeLast!.id), baselinePageAfter(full, ''), 20);
  await Promise.all([full.close(), small.close()]);
  return [
    {
      name: 'A recovery cycle with nothing to do on 50,000 visits',
      referenceName: 'on 500',
      ...idle,
      unit: 'ms',
      goal: 1.5,
    },
    { name: 'The last baseline page of 50,000 visits', referenceName: 'the first', ...pages, unit: 'ms', goal: 1.5 },
  ];
}
