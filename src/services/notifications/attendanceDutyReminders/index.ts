import type { NativeActiveSession } from '#platform/attendanceCore';
import { isStoppedDuty } from '@/services/attendanceCore/privacyPolicy';
import { getAttendancePrivacyNow, subscribeAttendanceSensingPrivacy } from '@/services/attendanceCore/sensingPrivacy';
import { attendanceCoreSnapshotCoordinator } from '@/services/attendanceCore/snapshotCoordinator';
import {
  getAttendanceContinuationState,
  getPublishedAttendancePolicy,
} from '@/services/attendanceMode/attendanceContinuationService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { useAuthStore } from '@/store/authStore';
import { readSignedInWorker } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { applyNoticePlan, getNotifications, type PlannedNotice, typeOf } from '@/utils/notifications';
import { DUTY_REMINDER_TYPE, findContinuationRule, findInterval, planDutyReminders } from './plan';

let starts = 0;
let stopFollowing: (() => void)[] = [];
/** Undefined until the native core has told. */
let openSession: NativeActiveSession | null | undefined;
let appliedPlan: string | null = null;

/**
 * Null while it cannot be known. What an earlier run of the application planned stays for so long: a worker who opens
 * it for a moment is still reminded.
 */
async function readPlan(): Promise<PlannedNotice[] | null> {
  const { isLoading, trackingConsentAccepted: isAccepted } = useAuthStore.getState();
  if (isLoading) return null;
  const { privacyDutyStop, runtimeConfigHydration } = pontajModeService.getConfig();
  const worker = readSignedInWorker();
  if (!worker || isAccepted === false || openSession === null) return [];
  // The core serves the last worker until the next one has made his choice.
  if (openSession && openSession.workerId !== worker.workerId) return [];
  const policy = getPublishedAttendancePolicy();
  if (privacyDutyStop && !policy) return [];
  if (isAccepted === null || !openSession || (!policy && runtimeConfigHydration !== 'resolved')) return null;
  if (!policy) return [];
  const duty = { policy, session: openSession, now: getAttendancePrivacyNow() };
  const rule = findContinuationRule(duty);
  // The stop of an earlier duty stays on the phone.
  if (isStoppedDuty(privacyDutyStop, worker, (findInterval(duty) ?? rule)?.dutyId)) return [];
  return planDutyReminders(duty, rule && (await getAttendanceContinuationState()));
}

const refresh = runOnceMoreWhenAsked(async () => {
  const service = getNotifications();
  const plan = await readPlan();
  if (!service || !plan) return;
  const signature = JSON.stringify(plan);
  if (signature === appliedPlan) return;
  appliedPlan = null;
  await applyNoticePlan(service, (scheduled) => typeOf(scheduled) === DUTY_REMINDER_TYPE, plan);
  appliedPlan = signature;
});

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
          if (projection) openSession = projection.activeSession ?? null;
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
