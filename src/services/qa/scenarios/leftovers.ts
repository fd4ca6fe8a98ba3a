import { appState } from '#platform/appState';
import type { WorkSite } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { runQueuedRead } from '@/database/atomicTransaction';
import { findOfflineV2Store, openOfflineV2Database } from '@/database/findLedger';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { normalizeNativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { configureNativeCoreAgain } from '@/services/autoTracking/controller';
import { buildNativeSites } from '@/services/autoTracking/controller/nativeConfig';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { ackNativeAttendanceOutboxResult } from '@/services/offlineSync/nativeRoad/acknowledgement';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { mapNativeProjectionToActiveSession } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { createChain } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { copyPlainRecord, isRecord, type PlainRecord, recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { Verdict } from './frame';

const LEFTOVERS_KEY = '@qa_scenario_leftovers_v1';

/** No entry of the server has such an id: a visit that has one never was. */
export const INVENTED_ENTRY_PREFIX = 'qa_server_';

/** Part of the version of every configuration that a scenario gives the native core. */
export const QA_VERSION_MARK = ':qa_';

const MAX_NATIVE_ROWS = 100;
const WITHOUT_POSITION = {
  lastKnownLatitude: null,
  lastKnownLongitude: null,
  lastKnownAccuracy: null,
  lastKnownAt: null,
};

export interface NativeCoreState {
  configuration: PlainRecord;
  sites: WorkSite[];
}

/** A session that the native core was told of for somebody else. */
interface PlantedSession extends Visit {
  workerId: string;
}

/** What a scenario is about to change outside the ledger, kept so that the next process can put it right as well. */
interface Leftovers {
  planted?: PlantedSession;
  nativeCore?: NativeCoreState;
}

function readLeftovers(text: string | null): Leftovers {
  const held: unknown = attempt(() => JSON.parse(text ?? 'null'));
  return isRecord(held) ? held : {};
}

const inTurn = createChain();
let isScenarioAtWork = false;

/**
 * Runs what invents or overwrites something, and undoes it whatever happens. A verdict stands only where nothing has
 * stayed behind; what could not be undone is tried again by the next scenario and at the next start.
 */
export async function leavingNothing(
  leftovers: Leftovers,
  act: () => Promise<Verdict>,
  { untilHidden = false } = {},
): Promise<Verdict> {
  await undoLeftovers();
  // In turn, so that a clean-up that is under way does not take these for the earlier ones.
  await inTurn(async () => {
    const waiting = readLeftovers(await keyValue.getItem(LEFTOVERS_KEY));
    await keyValue.setItem(LEFTOVERS_KEY, JSON.stringify({ ...waiting, ...leftovers }));
    isScenarioAtWork = true;
  });
  let verdict: Verdict | null = null;
  try {
    verdict = await act();
  } finally {
    isScenarioAtWork = false;
    if (verdict && untilHidden && appState.current() === 'active') undoOnceHidden();
    else if (!(await isEverythingUndone()) && verdict?.isPassed) {
      verdict = { ...verdict, isPassed: false, reason: 'qa_cleanup_failed' };
    }
  }
  return verdict;
}

async function isEverythingUndone(): Promise<boolean> {
  try {
    await undoLeftovers();
    return (await keyValue.getItem(LEFTOVERS_KEY)) === null;
  } catch (error) {
    console.error('[QAScenario] Clean-up failed', error);
    return false;
  }
}

function undoOnceHidden(): void {
  const stop = appState.subscribe((state) => {
    if (state !== 'active') undoLeftovers().then(stop, () => undefined);
  });
}

/**
 * Puts right what scenarios have left, also those of a process that was killed. Rejects when something stays; while
 * nobody is signed in, everything waits for somebody.
 */
export function undoLeftovers(): Promise<void> {
  return inTurn(async () => {
    const { workerId } = resolveCriticalTelemetryContext();
    if (isScenarioAtWork || !workerId) return;
    const text = await keyValue.getItem(LEFTOVERS_KEY);
    const { planted, nativeCore } = readLeftovers(text);
    const isPlantedGone = !planted || (await removePlantedSession(planted, workerId));
    // For anybody else the tracking configures the core from the start.
    if (nativeCore?.configuration.workerId === workerId) await restoreNativeConfigureState(nativeCore);
    await removeInventedVisits();
    if (!isPlantedGone) await keyValue.setItem(LEFTOVERS_KEY, JSON.stringify({ planted }));
    else if (text !== null) await keyValue.multiRemove([LEFTOVERS_KEY]);
  });
}

/** Null when the core does not say with what it works: then nobody could put it back. */
export async function readNativeCoreState(): Promise<NativeCoreState | null> {
  const exported = await attendanceCoreModule.exportDiagnostics().catch(() => null);
  const configuration = copyPlainRecord(exported?.configSnapshot);
  if (!configuration || String(configuration.version).includes(QA_VERSION_MARK)) return null;
  // A tracking that has not loaded its sites yet must not leave the core without any.
  const known = seamlessTracking.getSitesSnapshot();
  return { configuration, sites: known.length > 0 ? known : (recordsOf(exported?.sites) as unknown as WorkSite[]) };
}

async function restoreNativeConfigureState({ configuration, sites }: NativeCoreState): Promise<void> {
  if (!isAttendanceCoreNativeAvailable()) return;
  const { configSnapshot } = await attendanceCoreModule.exportDiagnostics();
  // Otherwise the tracking has given it a newer one since.
  if (String(configSnapshot.version).includes(QA_VERSION_MARK)) {
    // What is absent keeps its value in the core.
    const restored = { ...WITHOUT_POSITION, ...configuration, updatedAt: phoneTime.now() };
    const { configured, reason } = await attendanceCoreModule.configure(restored, buildNativeSites(sites));
    if (configured === false) throw new Error(String(reason ?? 'attendance_core_not_configured'));
  }
  await seamlessTracking.setWorkSites(sites, { retainAcceptedNativeRuntime: true });
  configureNativeCoreAgain();
}

async function readShownVisit() {
  const session = mapNativeProjectionToActiveSession(await attendanceCoreModule.getUiProjection());
  return session && { ...session, checkInTs: session.checkInTime };
}

/** False while the worker's own visit may hide it. */
async function removePlantedSession(planted: PlantedSession, signedInId: string): Promise<boolean> {
  const { workerId } = planted;
  const isShown = async () => {
    const shown = await readShownVisit();
    return shown?.workerId === workerId && isOfVisit(planted, shown);
  };
  // He may have signed in since, and come to work: the core would forget his own visit.
  if (workerId !== signedInId || (await isShown())) {
    const reason = 'qa_foreign_projection_cleanup';
    await attendanceCoreModule.clearStaleProjection({ reason, workerId }).catch(() => undefined);
  }
  if (await isShown()) throw new Error('qa_planted_session_stays');
  await dropNativeTransitions(planted, workerId);
  return workerId !== signedInId || (await readShownVisit())?.workerId !== workerId;
}

interface Visit {
  entryId?: string;
  projectId: string;
  checkInTs: number;
}

interface InventedVisit extends Visit {
  serverEntryId: string;
}

/** Only those of the signed-in worker: the native core still holds a visit of somebody who is away. */
async function removeInventedVisits(): Promise<void> {
  const { companyId, workerId } = resolveCriticalTelemetryContext();
  const store = findOfflineV2Store();
  const database = companyId && workerId && store ? await openOfflineV2Database() : null;
  if (!database || !store || !companyId || !workerId) return;
  const visits = await runQueuedRead(database, () =>
    database.all<InventedVisit>(
      `SELECT server_entry_id AS serverEntryId, entry_id AS entryId, project_id AS projectId, check_in_ts AS checkInTs
        FROM time_entries_v2 WHERE server_entry_id GLOB '${INVENTED_ENTRY_PREFIX}*' AND +company_id = ? AND +worker_id = ?`,
      [companyId, workerId],
    ),
  );
  if (visits.length === 0) return;
  await offlineSyncService.runNativeAttendanceMaterializationExclusive(async () => {
    for (const visit of visits) {
      await dropNativeTransitions(visit, workerId);
      await store.removeMirroredVisit({ companyId, serverEntryId: visit.serverEntryId });
    }
  });
  // Without its visit in the ledger the session goes from the pointer and from the native core.
  await timeTrackingService.refreshActiveSessionFromStorage();
  const shown = await readShownVisit();
  if (visits.some((visit) => shown && isOfVisit(visit, shown))) throw new Error('qa_invented_visit_stays');
}

const isOfVisit = (
  { entryId, projectId, checkInTs }: Visit,
  other: { localEntryId?: unknown; offlineV2EntryId?: unknown; projectId?: unknown; checkInTs?: unknown },
) =>
  (entryId !== undefined && [other.localEntryId, other.offlineV2EntryId].includes(entryId)) ||
  (other.projectId === projectId && other.checkInTs === checkInTs);

/** The core may have ended the visit while nobody looked. Taken over, that end would be sent like any other. */
async function dropNativeTransitions(visit: Visit, workerId: string): Promise<void> {
  const rows = await attendanceCoreModule.listUnresolvedAttendanceOutbox(MAX_NATIVE_ROWS, workerId);
  for (const { outboxId, claimToken, payload } of rows) {
    if (!isOfVisit(visit, normalizeNativeAttendancePayload(payload))) continue;
    await ackNativeAttendanceOutboxResult({ outboxId, claimToken: claimToken ?? null, status: 'done', workerId });
  }
}
