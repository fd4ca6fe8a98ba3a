import './deployment';
import type { Backend } from '@simulator/backend';
import { startSession } from '@simulator/backend/rules/sessions';
import { phone } from '@simulator/testing/phone';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { clock } from '#platform/clock';
import { ION, withSyncEngine } from '@/services/offlineSync/testing';
import { attendanceRecoveryService } from '../attendanceRecoveryService';
import { BARRIER_TABLE, type RecoveryPackV1, type RecoverySource, validateRecoveryPack } from '../formats';
import type { Rows, Session } from './onPhone';

export * from './onPhone';

/** Another phone, in a process and a folder of its own, that copies to the test's backend. */
export const oldPhones = () =>
  phoneProcesses<typeof import('./oldPhone.scenario')>(require.resolve('./oldPhone.scenario'));

/** The real ledger, native core and service of this process, against a real deployment. */
export function withRecovery() {
  const world = withSyncEngine();
  afterEach(() => attendanceRecoveryService.clearForLogout());
  return {
    backend: world.backend,
    /** Moves the clocks of the application, the native core and the backend; no timer fires by it. */
    pass(ms: number) {
      world.time.passed += ms;
      phone.time.setWallError(world.time.passed);
    },
    /** Each phone needs one of its own; it ends the worker's session before it. */
    newSession(workerId: string = ION): Session {
      const { token } = world
        .backend()
        .change((db) => startSession(db, db.get('workers', workerId)!, null, clock.now()));
      return { workerId, sessionToken: token };
    },
    /** The last verified point of the worker's newest phone, or of an earlier one. */
    copy: (workerId: string = ION, phonesBack = 0) => readCopy(world.backend(), workerId, phonesBack),
  };
}

function readCopy(backend: Backend, workerId: string, phonesBack: number) {
  const { projects = [] } = backend.controls.listRecoveryCopies({ workerId })[phonesBack] ?? {};
  const texts = projects
    .flatMap(({ packIds }) => packIds)
    .map((id) => backend.change((db) => db.get('recoveryPacks', id)!.text));
  const packs = texts.map((text) => {
    const pack = JSON.parse(text) as RecoveryPackV1;
    const baseline = pack.baselineCompleteSequence;
    return validateRecoveryPack(pack, baseline !== null && baseline < pack.fromSequence ? baseline : null);
  });
  return { texts, packs, rows: replay(packs, 'offline_v2'), nativeRows: replay(packs, 'native') };
}

function replay(packs: RecoveryPackV1[], source: RecoverySource): Rows {
  const rows: Rows = {};
  for (const entry of packs.filter((pack) => pack.source === source).flatMap(({ records }) => records)) {
    const key = `${entry.sourceTable}/${entry.recordId}`;
    if (entry.changeKind === 'upsert' && entry.sourceTable !== BARRIER_TABLE) rows[key] = entry.record;
    // A row that moved to another project is gone only from the one that it left.
    else if (rows[key]?.project_id === entry.record.project_id) delete rows[key];
  }
  return rows;
}
