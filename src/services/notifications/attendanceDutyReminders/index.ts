import type { AttendanceCoreUiProjection, NativeActiveSession } from '#platform/attendanceCore';
import type { NotificationService } from '#platform/notifications';
import { isByHand } from '@/services/attendanceCore/isByHand';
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
import { findDuty, HOURS_WITHDRAWN, hasHoursAt, planDutyReminders, STILL_OPEN } from './plan';

/** The worker is at work, outside of all published hours. */
const WITHOUT_HOURS = 'without_hours';

let starts = 0;
let stopFollowing: (() => void)[] = [];
/** Undefined until the native core has told. */
let openSession: NativeActiveSession | null | undefined;
let isCoreByHand = false;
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
  const reminders = planDutyReminders(duty, rule && (await getAttendanceContinuationState()));
  return reminders.length > 0 ? reminders : WITHOUT_HOURS;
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

/** The core goes on as it was until his visit is over, whatever the office has changed, and looks in all of his hours. */
function isSeenOff(): boolean {
  const policy = getPublishedAttendancePolicy();
  return !isCoreByHand && policy !== null && hasHoursAt(policy, getAttendancePrivacyNow());
}

/** Whether nothing ends his visit any more, by the end that was planned for later. */
async function findLoss(service: NotificationService) {
  if (isSeenOff()) return undefined;
  const soon = getAttendancePrivacyNow() + LATE_MS;
  const hadEnd = (await service.scheduled()).some(
    (one) => isReminder(one) && one.content.data?.phase !== 'maximum_cutoff' && Number(one.content.data?.dueAt) > soon,
  );
  if (hadEnd) return HOURS_WITHDRAWN;
  // Each process that wakes in the background would tell him again.
  return starts > 0 && hasOutlivedSignIn() ? STILL_OPEN : undefined;
}

const refresh = runOnceMoreWhenAsked(async () => {
  const service = getNotifications();
  const found = await readPlan();
  if (!service || !found) return;
  const signature = JSON.stringify(found);
  if (signature === appliedPlan) return;
  appliedPlan = null;
  const loss = found === WITHOUT_HOURS && (await findLoss(service));
  const plan = found === WITHOUT_HOURS ? [] : found;
  void tidyTray();
  if (loss) await postNotice(DUTY_BOUNDARY_TYPE, loss);
  await rememberReminders(plan).catch(() => undefined);
  await applyNoticePlan(service, isReminder, plan);
  appliedPlan = signature;
});

function follow(projection: AttendanceCoreUiProjection): void {
  openSession = projection.activeSession ?? null;
  isCoreByHand = isByHand(projection);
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
