import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { isByHand } from '@/services/attendanceCore/isByHand';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { getAttendanceSensingEligibility } from '@/services/attendanceCore/sensingPrivacy';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { hasWholeSections } from '@/services/workerSession/mobileSessionBootstrapCache';
import { takeOfficeAnswer } from '@/services/workerSession/officeAnswer';
import { useAuthStore } from '@/store/authStore';
import { captureSession, knownTrackingConsent } from '@/store/signedIn';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import type { OfflineSyncService } from '../offlineSyncService';
import { findOfflineSyncPartner } from '../partners';
import { safeMessageOf } from '../reporting';
import { notifyVisitEndedByOffice, notifyVisitLeftElsewhere } from '../reviewNotice';
import type { SyncResult } from '../syncResult';
import { retryWithBackoff } from '../timing';
import { fetchBootstrap } from './bootstrap';
import { pullProjects } from './projects';
import type { PullScope } from './scope';
import { pullWorkers } from './workers';

export type PullDataResult = Pick<SyncResult, 'pulled' | 'errors' | 'nonFatalErrors' | 'officialAttendanceDisplay'>;

const PROJECTS_FAILED = 'Failed to pull projects';
const USER_COMPANY_KEY = '@user_company_id';
const MAX_NATIVE_ROWS = 100;

/** Brings what the phone keeps of the server's view. Never rejects. */
export async function pullData(engine: OfflineSyncService): Promise<PullDataResult> {
  const result: PullDataResult = { pulled: 0, errors: [] };
  try {
    const storedCompanyId = await retryWithBackoff(() => keyValue.getItem(USER_COMPANY_KEY), 3, 500);
    const session = captureSession();
    const hasToken = session.token() !== null;
    if (!hasToken && !useAuthStore.getState().token) return result;

    const bootstrap = hasToken ? await fetchBootstrap(engine, session) : null;
    const scope: PullScope = { engine, session, hasToken, storedCompanyId, bootstrap };
    await pullAttendanceRecords(scope, result);
    const pull = async (failure: string, pullList: (scope: PullScope) => Promise<number>) => {
      if (!session.isCurrent()) return;
      try {
        result.pulled += await pullList(scope);
      } catch {
        result.errors.push(failure);
      }
    };
    await pull(PROJECTS_FAILED, pullProjects);
    if (!session.isCurrent()) return result;
    const isWhole = bootstrap?.status === 'ok' && hasWholeSections(bootstrap);
    const failing = isWhole ? await takeOfficeAnswer(bootstrap, session) : ['configuration'];
    if (failing.includes('projects')) result.errors.push(PROJECTS_FAILED);
    await pull('Failed to pull workers', pullWorkers);
    if (failing.includes('configuration') && session.isCurrent()) {
      await findOfflineSyncPartner('pontajModeService')
        ?.refreshConfig()
        .catch(() => undefined);
    }
  } catch {
    result.errors.push('Pull data error');
  }
  return result;
}

/** What the company holds as official, and what its people decided of attendance that the server could not take. */
async function pullAttendanceRecords({ engine, bootstrap }: PullScope, result: PullDataResult): Promise<void> {
  const session = bootstrap?.status === 'ok' ? bootstrap.session : null;
  const isOwn =
    session?.sessionId &&
    session.companyId === engine.getAuthenticatedCompanyId() &&
    session.workerId === engine.getAuthenticatedWorkerId();
  if (!isOwn || !isOfflineV2Enabled()) return;
  const recordNonFatal = (message: string) => {
    result.nonFatalErrors = [...(result.nonFatalErrors ?? []), message];
  };

  if (findOfflineSyncPartner('officialAttendanceMirror')) {
    try {
      result.officialAttendanceDisplay = await engine.pullOfficialAttendanceChanges();
      result.pulled += result.officialAttendanceDisplay.rows;
      await followVisits(engine, bootstrap?.todayEntry).catch((error) =>
        recordNonFatal(`visits_elsewhere: ${safeMessageOf(error)}`),
      );
    } catch (error) {
      result.officialAttendanceDisplay = { pages: 0, rows: 0, complete: false };
      recordNonFatal(`official_attendance_display: ${safeMessageOf(error)}`);
    }
  }
  const skipped: string[] = [];
  try {
    result.pulled += await engine.pullAttendanceReviewResolutions(session.sessionId, (reason) => skipped.push(reason));
  } catch (error) {
    result.errors.push(`attendance_review_recovery: ${safeMessageOf(error)}`);
  }
  if (skipped.length > 0) recordNonFatal(`attendance_review_recovery: ${skipped.join(', ')}`);
}

/** Why a core that has a visit open does not look where its worker is. */
const NOT_LOOKING: unknown[] = ['outside_authorized_window', 'duty_stopped'];

/** Such a core ends the visit when its worker leaves the site: told before, it would begin another one. */
function isWatching({ privacySensingPermission }: AttendanceCoreUiProjection): boolean {
  // With no visit open the core does not say so: whoever has finished is checked in for his next duty only.
  const isStopped = getAttendanceSensingEligibility().reason === 'duty_stopped';
  return !isStopped && !NOT_LOOKING.includes(privacySensingPermission?.reason);
}

/** What the core tells of a visit by the kiosk that has ended would become one of its own: the same hours, paid twice. */
async function hasUnreadRows(workerId: string): Promise<boolean> {
  const rows = await attendanceCoreModule.listUnresolvedAttendanceOutbox(MAX_NATIVE_ROWS, workerId);
  // One that was tried before may itself wait for the end.
  return rows.some(({ state }) => state === 'pending');
}

/** Of a visit that ended when its worker came elsewhere. Gone from there, too, he may be back at it, where nothing records him. */
async function wasCalledAway(engine: OfflineSyncService, worker: { companyId: string; workerId: string }) {
  const day = toRomaniaDateKey(officeTime.now());
  const page = { fromDateKey: addDaysToKey(day, -1), throughDateKey: day, pageSize: 2 };
  const [latest, before] = (await engine.offlineV2Store?.listAttendanceHistory({ ...worker, ...page }))?.rows ?? [];
  return before?.operationalState === 'interrupted' && before.date === latest!.date;
}

/**
 * Whoever left by the kiosk, or as the office has it, must not read on his own phone that he is still at work, and whoever
 * came so must not read that he is not.
 */
async function followVisits(engine: OfflineSyncService, present?: ServerTimeEntry | null): Promise<void> {
  const companyId = engine.getAuthenticatedCompanyId();
  const workerId = engine.getAuthenticatedWorkerId();
  if (!companyId || !workerId) return;
  const projection = await attendanceCoreModule.getUiProjection();
  const recordsByHand = (await knownTrackingConsent()) === false || isByHand(projection);
  if ((!recordsByHand && isWatching(projection)) || (await hasUnreadRows(workerId))) return;
  const endedBy = await engine.offlineV2Store?.endVisitAsOfficial({ companyId, workerId, recordsByHand });
  // Told to check in again he would leave by the kiosk, and a core that begins to watch would begin another visit. What the
  // server called open may also have ended since it was asked.
  const isOpen = present && isAttendanceOperationallyActive(present.checkOut, present.operationalState);
  const known = isOpen ? await engine.offlineV2Store?.getEntryForCheckout(companyId, present._id) : null;
  const isThere = isOpen && (!known || isAttendanceOperationallyActive(known.checkOutTs, known.operationalState));
  const service = findOfflineSyncPartner('timeTrackingService');
  const isNews =
    isThere &&
    !(await engine.offlineV2Store?.getOpenEntryForWorker(companyId, workerId)) &&
    // A new phone stays empty until he has had the chance to move his hours onto it.
    !!(await engine.offlineV2Store?.getLatestAttendanceHistoryEntry({ companyId, workerId }));
  const mayBeBack =
    endedBy === 'worker' || (endedBy === 'others' && (await wasCalledAway(engine, { companyId, workerId })));
  const settled = isNews
    ? service?.reconcileWithServer(present)
    : endedBy && service?.refreshActiveSessionFromStorage();
  const tell = () => {
    if (mayBeBack && !isThere) void notifyVisitLeftElsewhere({ companyId, workerId });
    if (endedBy === 'office' && !isThere) void notifyVisitEndedByOffice({ companyId, workerId });
  };
  // While the phone still has him checked in, what tells him to do so again is taken out of the tray as untrue.
  void Promise.resolve(settled).then(tell, tell);
}
