import type { AttendanceCoreUiProjection, NativeActiveSession } from '#platform/attendanceCore';
import type { NotificationService } from '#platform/notifications';
import { isSeeingOff } from '@/services/attendanceCore/isSeeingOff';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { isStoppedDuty } from '@/services/attendanceCore/privacyPolicy';
import { getAttendancePrivacyNow, subscribeAttendanceSensingPrivacy } from '@/services/attendanceCore/sensingPrivacy';
import { attendanceCoreSnapshotCoordinator } from '@/services/attendanceCore/snapshotCoordinator';
import {
  getAttendanceContinuationState,
  getPublishedAttendancePolicy,
} from '@/services/attendanceMode/attendanceContinuationService';
import { resolveAttendanceStart } from '@/services/attendanceMode/attendanceStart';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import { scheduleTimerService } from '@/services/autoTracking/scheduleTimerService';
import { useAuthStore } from '@/store/authStore';
import { knownTrackingConsent, readSignedInWorker } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { applyNoticePlan, getNotifications, type PlannedNotice, typeOf } from '@/utils/notifications';
import { DUTY_BOUNDARY_TYPE } from '../kinds';
import { postNotice } from '../post';
import { tidyTray } from '../tray';
import { rememberReminders } from './earlyRinging';
import { findDuty, HOURS_WITHDRAWN, MADE_MANUAL, planDutyReminder, STILL_OPEN } from './plan';

/** The worker is at work, outside of all published hours. */
const WITHOUT_HOURS = 'without_hours';

let starts = 0;
let stopFollowing: (() => void)[] = [];
/** Undefined until the native core has told. */
let openSession: NativeActiveSession | null | undefined;
let isLeaving = false;
let appliedPlan: string | null = null;

/**
 * Null while it cannot be known. What an earlier run of the application planned stays for so long: a worker who opens
 * it for a moment is still reminded.
 */
async function readPlan(): Promise<PlannedNotice[] | typeof WITHOUT_HOURS | null> {
  const { isLoading, trackingConsentAccepted: isAccepted } = useAuthStore.getState();
  if (isLoading) return null;
  const config = pontajModeService.getConfig();
  const { privacyDutyStop, runtimeConfigHydration } = config;
  const worker = readSignedInWorker();
  if (!worker || isAccepted === false || openSession === null) return [];
  // The core serves the last worker until the next one has made his choice.
  if (openSession && openSession.workerId !== worker.workerId) return [];
  const policy = getPublishedAttendancePolicy();
  if (privacyDutyStop && !policy) return [];
  if (isAccepted === null || !openSession || (!policy && runtimeConfigHydration !== 'resolved')) return null;
  if (!policy) return WITHOUT_HOURS;
  const start = resolveAttendanceStart(config, isAccepted);
  const isWatched = start && start !== 'by_hand';
  const duty = {
    policy,
    session: openSession,
    now: getAttendancePrivacyNow(),
    isWatched,
    schedule: scheduledAutoEligible(config) ? await scheduleTimerService.knownSchedule() : null,
  };
  const { interval, rule } = findDuty(duty);
  // The stop of an earlier duty stays on the phone.
  if (isStoppedDuty(privacyDutyStop, worker, (interval ?? rule)?.dutyId)) return [];
  const reminder = planDutyReminder(duty, rule && (await getAttendanceContinuationState()));
  return reminder ? [reminder] : WITHOUT_HOURS;
}

const isReminder = (scheduled: Parameters<typeof typeOf>[0]) => typeOf(scheduled) === DUTY_BOUNDARY_TYPE;

/** The phone rings a little late, and the two clocks differ. */
const LATE_MS = 60_000;

/** With the sign-out went what was planned for a visit that the phone was to end. */
function hasOutlivedSignIn(): boolean {
  const { sessionGeneration, trackingConsentAccepted } = useAuthStore.getState();
  const start = resolveAttendanceStart(pontajModeService.getConfig(), trackingConsentAccepted);
  const began = openSession?.sessionGeneration ?? sessionGeneration;
  return began !== sessionGeneration && start !== null && start !== 'by_hand';
}

/** What the office has changed in mid-visit, by the end that was planned for later. */
async function findChange(service: NotificationService, found: PlannedNotice[] | typeof WITHOUT_HOURS) {
  const soon = getAttendancePrivacyNow() + LATE_MS;
  const end = (await service.scheduled()).find(
    (one) => isReminder(one) && one.content.data?.phase !== 'maximum_cutoff' && Number(one.content.data?.dueAt) > soon,
  );
  if (found === WITHOUT_HOURS) {
    if (end) return HOURS_WITHDRAWN;
    // Each process that wakes in the background would tell him again.
    return starts > 0 && hasOutlivedSignIn() ? STILL_OPEN : undefined;
  }
  const isByHand = found.some(({ content }) => content.data?.isWatched === false);
  return isByHand && end?.content.data?.isWatched === true ? MADE_MANUAL : undefined;
}

const refresh = runOnceMoreWhenAsked(async () => {
  const service = getNotifications();
  const found = await readPlan();
  if (!service || !found) return;
  const signature = JSON.stringify(found);
  if (signature === appliedPlan) return;
  appliedPlan = null;
  const change = await findChange(service, found);
  // The core ends his visit yet, or finds that he has only stepped out.
  if (change === MADE_MANUAL && isLeaving) return;
  const plan = found === WITHOUT_HOURS ? [] : found;
  void tidyTray();
  if (change) await postNotice(DUTY_BOUNDARY_TYPE, change);
  await rememberReminders(plan).catch(() => undefined);
  await applyNoticePlan(service, isReminder, plan);
  appliedPlan = signature;
});

function follow(projection: AttendanceCoreUiProjection): void {
  openSession = projection.activeSession ?? null;
  isLeaving = isSeeingOff(projection);
}

/** For the phone's background work: a worker who came while the application was closed may not open it all day. */
export async function planDutyRemindersInBackground(): Promise<void> {
  if (starts > 0) return;
  await knownTrackingConsent();
  follow(await attendanceCoreModule.getUiProjection());
  await refresh();
}

/**
 * Reminds the worker of the end of each authorised duty that is still open, also while the application is closed.
 * Answers its stop; what is planned by then still rings.
 */
export function startAttendanceDutyReminders(): () => void {
  starts += 1;
  if (starts === 1) {
    stopFollowing = [
      subscribeAttendanceSensingPrivacy(() => void refresh()),
      attendanceCoreSnapshotCoordinator.subscribe({
        subscriberId: 'attendance-duty-reminders',
        onSnapshot: ({ projection }) => {
          if (projection) follow(projection);
          void refresh();
        },
      }),
    ];
    void refresh();
  }

  let isStopped = false;
  return () => {
    if (isStopped) return;
    isStopped = true;
    starts -= 1;
    if (starts > 0) return;
    for (const stop of stopFollowing) stop();
    openSession = undefined;
  };
}
