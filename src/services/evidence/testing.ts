// The session store reads the backend's address when it is loaded.
import '@/services/offlineSync/testing/backendAddress';
import { join } from 'node:path';
import { DEMONSTRATION } from '@simulator/backend';
import type { Fault } from '@simulator/backend/faults';
import type { EvidenceKind } from '@simulator/backend/rules/evidence';
import { privacyPolicyFor } from '@simulator/backend/rules/privacyPolicy';
import { Evidence } from '@simulator/phone/attendanceCore/evidence';
import { Journal } from '@simulator/phone/attendanceCore/journal';
import { evidenceMembers } from '@simulator/phone/attendanceCore/members/evidenceMembers';
import type { AttendancePrivacyPolicy } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { device } from '#platform/device';
import { type NewLocationSample, offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { capturedAt } from '@/database/offlineV2/testing/retentionClock';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { replaceAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { ModeServiceInMemory, onBoard, sessionStoreStarted } from '@/services/attendanceCore/testing';
import { OfflineSyncService, replaceOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { withSyncEngine } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';

export const { company: COMPANY } = DEMONSTRATION;
export const { ion: ION, andrei: ANDREI } = DEMONSTRATION.workers;
export const { aviatiei: SITE } = DEMONSTRATION.sites;
export const OWNER = { companyId: COMPANY, workerId: ION, sessionGeneration: 1 };
export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;

/**
 * Delays strictly below this run at once; one of exactly 3000 keeps its length.
 */
const LONGEST_BACK_OFF_MS = 3000;
const EVIDENCE_TABLES = [
  'archiveStreams',
  'archiveChunks',
  'livePositions',
  'evidenceRecords',
  'evidenceSettings',
] as const;

export const times = <T>(count: number, make: (index: number) => T) => Array.from({ length: count }, (_, n) => make(n));

/**
 * Ion four hours into a shift, with the real ledger, the simulated core's queues and a real backend. Nobody waits out a
 * back-off, and a pass's budget of time runs only when the test says so. The test file mocks the core's port.
 */
export function withEvidence() {
  // Taken before the hooks put a spy on clock.setTimeout. The spy calls this one, as calling the
  // clock's own method from within would lead back into the spy.
  const setTimer = clock.setTimeout;
  const { backend, time } = withSyncEngine();
  const modeService = new ModeServiceInMemory();
  const environment = device.environment();
  // Number of the last backend journal entry once the setup is done, so that `calls` leaves out
  // the requests made by signing in.
  let journalStart = 0;

  // The object is made once and refilled before each test. Read `world.engine` and `world.core` at
  // the moment of use, since a copy taken earlier belongs to another test; `core` is null until
  // the first setup has run.
  const world = {
    engine: new OfflineSyncService(),
    core: null as unknown as Evidence,
    shiftStart: 0,
    monotonic: 0,
    callLimitMs: 15_000,
    backend,
    // A getter, so that the backend is asked for on access and not while this object is being
    // built.
    get office() {
      return backend().controls;
    },
    moveTo(instant: number) {
      // Holds the distance from real time, so a second move replaces the first instead of adding
      // to it.
      time.passed = instant - Date.now();
    },
    /** The phone's own clock; its core goes on by the server's. */
    setPhoneClock(wrongByMs: number): void {
      // Read before the phone's clock is moved. Both core clocks go on returning this one instant,
      // so with HOUR as the argument the phone ends up an hour ahead of them.
      const now = clock.now();
      const retentionClock = { trustedNowUtc: now, timeTrust: 'trusted_server_anchor' };
      onBoard.replaced.getRawRetentionClock = () => retentionClock;
      onBoard.replaced.getPrivacyClockNow = () => now;
      world.moveTo(now + wrongByMs);
    },
    async signIn(workerId: string): Promise<void> {
      await useAuthStore
        .getState()
        .loginWithToken(backend().controls.createSignInLink({ workerId }), { takesOver: true });
      // The policy is worked out for the start of the shift, so `shiftStart` has to be set before
      // anyone signs in.
      const policy = backend().change((db) => privacyPolicyFor(db, db.get('workers', workerId)!, world.shiftStart));
      await modeService.setConfig({ privacyPolicy: policy as AttendancePrivacyPolicy });
    },
    buildWith(settings: Record<string, string>) {
      const named = Object.entries(settings).map(([name, value]) => [`EXPO_PUBLIC_${name}`, value]);
      // Starts from the environment read when withEvidence was called, so a second call drops the
      // settings of the first instead of adding to them.
      jest.spyOn(device, 'environment').mockReturnValue({ ...environment, ...Object.fromEntries(named) });
    },
    fault: (target: string, fault: Fault, count?: number) =>
      backend().controls.addFault({ target, fault, times: count }),
    /** How often the backend was asked this in the present test. */
    calls: (name: string) =>
      backend()
        .controls.readJournal()
        .filter((entry) => entry.number > journalStart && entry.name === name).length,
    received: (kind: EvidenceKind, workerId: string = ION) =>
      backend().controls.listEvidenceRecords({ workerId, kind }),
    addProof(id: string, at: number, fields: object = {}): void {
      world.core.proofs.add(id, at, OWNER, {
        projectId: SITE,
        latitude: 44.48,
        longitude: 26.1,
        accuracy: 8,
        ...fields,
      });
    },
    // The given fields come last and may override any default, including the owner and the
    // timestamp.
    addSample: (at: number, fields: Partial<NewLocationSample> = {}) =>
      offlineDb.insertLocationSample({
        ...capturedAt(at),
        company_id: COMPANY,
        worker_id: ION,
        project_id: SITE,
        timestamp: at,
        latitude: 44.48,
        longitude: 26.1,
        ...fields,
      }),
    /** One a second from the shift's start on, or from this moment. */
    async addSamples(count: number, from?: number): Promise<string[]> {
      const ids: string[] = [];
      // Inserted one after another, so the ids come back in order of time: a count of 3 from t
      // gives t, t + 1000 and t + 2000.
      for (let n = 0; n < count; n += 1) ids.push(await world.addSample((from ?? world.shiftStart) + n * 1000));
      return ids;
    },
  };

  beforeAll(async () => {
    await sessionStoreStarted();
    await offlineDb.initialize();
    replaceOfflineSyncPartners({ offlineDb });
    replaceAttendanceCorePartners({ pontajModeService: modeService });
  });
  beforeEach(async () => {
    // Stands still until a test raises `world.monotonic`. The setup does not set it back, so the
    // value carries over to the next test.
    jest.spyOn(clock, 'monotonic').mockImplementation(() => world.monotonic);
    jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => {
      // A delay of exactly 15_000 is taken for the limit of a call, which a test can shorten
      // through `callLimitMs`. Of the others, 1000 becomes 0 and 5000 stays.
      if (delayMs === 15_000) return setTimer(run, world.callLimitMs);
      return setTimer(run, delayMs < LONGEST_BACK_OFF_MS ? 0 : delayMs);
    });
    // Set back before the next shift is looked up, so that a time moved by the previous test does
    // not decide which shift is found.
    time.passed = 0;
    Object.assign(world, { engine: new OfflineSyncService(), callLimitMs: 15_000 });
    world.shiftStart = backend().controls.nextShift({ workerId: ION })!;
    world.moveTo(world.shiftStart + 4 * HOUR);
    // Evidence from earlier tests is removed, so `received` lists what the present test has sent.
    backend().change((db) => {
      for (const table of EVIDENCE_TABLES) for (const { _id } of db.all(table)) db.remove(table, _id);
    });

    const ledger = await offlineV2SqliteClient.getDb();
    for (const table of ['chunks', 'close_requests']) await ledger.run(`DELETE FROM gps_archive_${table}_v1`);

    // Asks the clock on each call and so follows `moveTo`, unlike the fixed instant that
    // setPhoneClock puts in its place.
    const retentionClock = () => ({ trustedNowUtc: clock.now(), timeTrust: 'trusted_server_anchor' });
    const coreTime = { retentionClock, moment: () => ({ at: clock.now() }) };
    // A journal in a new temporary folder gives each test empty core queues.
    world.core = new Evidence(new Journal(join(newTemporaryPhoneFolder(), 'core.journal')), coreTime as never);
    const parts = {
      evidence: world.core,
      configuration: { value: { workerContextEpoch: 1 } },
      continuations: { pending: () => [] },
    };
    // Assigning a new object also discards the clocks that setPhoneClock may have put on the old
    // one.
    onBoard.replaced = { ...evidenceMembers(parts as never), getRawRetentionClock: retentionClock };
    await world.signIn(ION);
    // Has to come after the sign-in, whose requests would otherwise be counted by `calls`.
    journalStart = backend().controls.readJournal().at(-1)!.number;
  });
  return world;
}
