/*
 * Prepares a simulated phone for the attendance scenarios, opens scenario links on it and reads
 * back what the phone then holds. Importing the module already makes the convex client reject its
 * calls, so the scenarios play out offline. startAsManager provides permissions, a sign-in and a
 * database, and watchSites gives the core its time, configuration and sites. run opens a link and
 * returns the result stored under a shared key, while lookAround gathers database rows, core state
 * and the session pointer for comparison.
 */
import '@simulator/testing/buildSettings';
import { HOUR, MINUTE, SITE_A, SITE_B, WORKER, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { attendanceCore } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { buildNativeSites } from '@/services/autoTracking/controller/nativeConfig';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { convex } from '@/services/foundation/convex';
import { useAuthStore } from '@/store/authStore';
import { QA_ATTENDANCE_SCENARIO_RESULT_KEY, type QaScenarioResult, qaScenarioService } from '.';

/**
 * The rejection is made per call; one shared rejected promise would exist, unhandled, from the
 * moment of import.
 */
const offline = () => Promise.reject(new Error('offline'));
Object.assign(convex, { query: offline, mutation: offline, action: offline });

const YARD = { candidateId: 'yard', runtimeCandidateKey: 'yard:parking_anchor', role: 'parking_anchor' as const };
/**
 * YARD is spread after SITE_B, so its role and keys win, and targetProjectId ties this second site
 * to the project of SITE_A.
 */
export const SITES = buildNativeSites([SITE_A, { ...SITE_B, ...YARD, targetProjectId: SITE_A.id }]);

export function become(role: string): void {
  // With nobody signed in the user stays as it is, so a role can be given only after signIn.
  useAuthStore.setState(({ user }) => ({ user: user && { ...user, role } }));
}

/** A manager is signed in on a phone whose core watches her sites. */
export async function startAsManager(environmentName: 'development' | 'production' = 'development'): Promise<void> {
  phone.device.set({ environmentName });
  for (const permission of ['locationForeground', 'locationBackground'] as const) {
    phone.permissions.set(permission, 'granted');
  }
  await sessionStoreStarted();
  signIn();
  become('manager');
  await offlineV2SqliteClient.getDb();
}

export async function watchSites(worker = WORKER): Promise<void> {
  const now = clock.now();
  const core = attendanceCore.module()!;
  core.setServerTimeAnchor!(now, core.getElapsedRealtimeMs!()!);
  // The work window, from an hour ago to 12 hours ahead, lies inside the policy's lifetime, which
  // runs to 24 hours ahead.
  const configuration = workerConfiguration([{ from: now - HOUR, to: now + 12 * HOUR }]);
  const lifetime = { issuedAt: now - HOUR, validUntil: now + 24 * HOUR };
  const { workerId } = worker;
  const privacyPolicy = { ...configuration.privacyPolicy!, ...lifetime, workerId };
  const runtime = { ...worker, currentWorkerId: workerId, preserveSiteCache: false, lastKnownLatitude: null };
  await core.configure({ ...configuration, ...runtime, privacyPolicy }, SITES);
  await core.enableAuto();
  await seamlessTracking.setWorkSites(SITES);
}

/**
 * A query must bring its own leading ampersand, as in '&x=1', because it is appended straight
 * after runId.
 */
export const linkTo = (scenario: string, query = '') => `kestrane://qa?qa_scenario=${scenario}&runId=r1${query}`;

export async function lastResult(): Promise<QaScenarioResult | null> {
  return JSON.parse((await keyValue.getItem(QA_ATTENDANCE_SCENARIO_RESULT_KEY)) ?? 'null');
}

export async function run(scenario: string, query = ''): Promise<QaScenarioResult> {
  // An earlier result is removed first; otherwise a link that stores nothing would seem to return
  // the previous run's outcome.
  await keyValue.multiRemove([QA_ATTENDANCE_SCENARIO_RESULT_KEY]);
  await qaScenarioService.maybeHandleUrl(linkTo(scenario, query));
  return (await lastResult())!;
}

/** Everything that the phone holds of attendance, and what its core goes by. */
export async function lookAround() {
  // The reads below are awaited one after another, so work still running on the phone can fall
  // between them.
  const database = await offlineV2SqliteClient.getDb();
  const core = attendanceCore.module()!;
  const { sites } = await core.exportDiagnostics();
  return {
    entries: await database.all('SELECT server_entry_id, project_id, check_out_ts FROM time_entries_v2'),
    sessions: await database.all('SELECT project_id, status FROM sessions'),
    outbox: await database.all('SELECT event_type, project_id FROM outbox_v2'),
    native: (await core.listUnresolvedAttendanceOutbox(10, null)).map(({ payload }) => payload.action),
    shown: (await core.getUiProjection()).activeSession?.projectId ?? null,
    pointer: (await activeSessionPointer.read()).session?.projectId ?? null,
    siteIds: sites!.map(({ id }) => id),
  };
}

export { HOUR, MINUTE, SITE_A, SITE_B, WORKER };
