/*
 * Plays the life of one simulated phone in steps, to show what a startup scan leaves behind when
 * its process dies midway. The first step lets the native core check a worker in and then plants
 * an outdated pointer; the second runs the scan with a deadly fault set on a database write. The
 * last two start again and report whether ledger, pointer and native projection agree. Each step
 * starts the application for itself and finds the earlier ones only through what the phone has
 * stored.
 */
import '@simulator/testing/buildSettings';
import { HOUR, MINUTE, SITE_A, WORKER, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { attendanceCore } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { activeSessionPointer, buildStoredActiveSessionPayload } from '@/services/attendanceCore/activeSessionPointer';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { startupIntegrityScannerService } from '.';

console.log = console.info = console.warn = console.error = () => undefined;

async function startApplication() {
  await sessionStoreStarted();
  signIn();
  await offlineV2SqliteClient.getDb();
}

/** The worker comes while the application is closed; the pointer still names the day before. */
export async function arrive() {
  await startApplication();
  for (const permission of ['locationForeground', 'locationBackground'] as const) {
    phone.permissions.set(permission, 'granted');
  }
  const now = clock.now();
  const core = attendanceCore.module()!;
  core.setServerTimeAnchor!(now, core.getElapsedRealtimeMs!()!);
  // The work window opened an hour ago and lasts another twelve, so the arrival ten minutes from
  // now falls inside it.
  const configuration = workerConfiguration([{ from: now - HOUR, to: now + 12 * HOUR }]);
  const lifetime = { issuedAt: now - HOUR, validUntil: now + 24 * HOUR };
  const privacyPolicy = { ...configuration.privacyPolicy!, ...lifetime };
  await core.configure({ ...configuration, privacyPolicy }, [SITE_A]);
  await core.enableAuto();
  phone.position.place(SITE_A);
  await phone.time.advance(10 * MINUTE);

  const yesterday = now - 24 * HOUR;
  const { workerId } = WORKER;
  const session = { workerId, projectId: SITE_A.id, projectName: SITE_A.name, checkInTime: yesterday, date: '' };
  // Written after the native check-in, so the scan meets a pointer whose entry does not exist
  // beside a check-in that is still waiting in the core's outbox.
  await activeSessionPointer.write(buildStoredActiveSessionPayload({ ...session, localEntryId: 'gone' }));
  return (await core.listPendingAttendanceOutbox(5)).map(({ payload }) => payload.transitionSemantics);
}

export async function scanAndDie(matching: string, after: number) {
  await startApplication();
  // Set only after the start, so that the start's own writes are not counted. With `after` at 1
  // the first matching write passes and the second one kills.
  phone.storage.setFaults([{ store: 'databases', operation: 'write', matching, after, effect: 'die' }]);
  await startupIntegrityScannerService.runStartupScan();
}

/** The next start comes at once; the background work comes when the killed scan has been silent for 45 seconds. */
export async function startAgain() {
  await startApplication();
  await startupIntegrityScannerService.runStartupScan();
  // Just past the 45 000 ms of silence after which a run's process counts as dead.
  await phone.time.advance(45_002);
  while (!startupIntegrityScannerService.hasScannedThisBoot) await new Promise((look) => setTimeout(look, 20));
  const { deferred, errors } = await offlineSyncService.materializeAttendanceCoreOutboxToLocal();
  return { deferred, errors, ...(await lookAround()) };
}

export async function scanOnceMore() {
  await startApplication();
  const { issues, repaired, stallClass } = await startupIntegrityScannerService.runStartupScan();
  return { issues, repaired, stallClass, ...(await lookAround()) };
}

async function lookAround() {
  const database = await offlineV2SqliteClient.getDb();
  const open = await database.all<{ id: string; checkIn: number }>(
    'SELECT entry_id AS id, check_in_ts AS checkIn FROM time_entries_v2 WHERE check_out_ts IS NULL',
  );
  const { session } = await activeSessionPointer.read();
  const { activeSession } = await attendanceCore.module()!.getUiProjection();
  // With neither an open visit nor a session both comparisons hold, undefined against undefined,
  // so the two flags say something only together with openVisits.
  return {
    openVisits: open.length,
    isPointerRight: session?.offlineV2EntryId === open[0]?.id && session?.checkInTime === open[0]?.checkIn,
    isProjectionRight: activeSession?.checkInTs === open[0]?.checkIn,
    activeRuns: await database.all("SELECT run_id FROM authority_convergence_runs_v1 WHERE status = 'active'"),
  };
}
