import { offlineDb } from '@/database/asyncStorageDb';
import { BLOCKED_PROJECTION } from '@/services/attendanceCore/blockedState';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { getAttendanceContinuationState } from '@/services/attendanceMode/attendanceContinuationService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { isCheckOutKept } from '@/services/timeTracking/timeTrackingService/withoutLedger/checkOutReview';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { captureSession, readSignedInWorker } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { getNotifications } from '@/utils/notifications';
import type { PlainRecord } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import { captureFeedOwner, feedOwnerKey, newsForTray, notificationFeed } from './feed';
import { type Facts, kindOf } from './kinds';

/** Nobody in this process may have looked yet: he can come and work all day while the application is closed. */
async function isVisitOpen(): Promise<boolean> {
  const { workerId } = captureSession();
  return timeTrackingService.isCheckedIn() || (!!workerId && (await offlineSyncService.isWorkerCheckedIn(workerId)));
}

/** What the office has pushed may not be in the feed yet. */
const isRead = async (notificationId: unknown) =>
  (await notificationFeed.listNotifications()).some(({ id, read }) => id === notificationId && read);

/** What holds at this moment. */
function lookUpFacts(): Facts {
  let isCheckedIn: Promise<boolean> | undefined;
  return {
    isCheckedIn: () => (isCheckedIn ??= isVisitOpen()),
    async isWatchedAtWork() {
      const { activeSession, blockingReasonCode } = await attendanceCoreModule.getUiProjection();
      if (blockingReasonCode === BLOCKED_PROJECTION.blockingReasonCode) throw new Error('The core does not tell');
      const { workerId } = readSignedInWorker() ?? {};
      return Boolean(activeSession) && (!workerId || workerId === activeSession?.workerId);
    },
    async isGoingOn() {
      const { confirmation } = await getAttendanceContinuationState();
      return Boolean(confirmation && !confirmation.endedAt);
    },
    now: () => officeTime.now(),
    today: () => toRomaniaDateKey(officeTime.now()),
    async isInReview(record) {
      const items = await offlineSyncService.getAttendanceReviewItems(undefined, { failOnLedgerReadError: true });
      return items.some(({ recordId }) => recordId === record);
    },
    isRead,
    async isNewest(notificationId) {
      const items = captureFeedOwner() && (await notificationFeed.listNotifications());
      const isMeant = ({ id }: { id: string }) => id === notificationId;
      return items !== null && (newsForTray(items).some(isMeant) || !items.some(isMeant));
    },
    isCheckOutKept: (recordId) => isCheckOutKept(recordId),
    isAttendanceWaiting: () => offlineSyncService.getStatus().retryableCriticalPendingCount > 0,
    isStorageFailing: () => offlineDb.readOnlyMode,
    sessionExpiresAt: () => useAuthStore.getState().sessionExpiresAt,
  };
}

const ANSWER_LIMIT_MS = 10_000;

/** Answers whether a notice with such data is true now. What cannot be told, or not soon, counts as true. */
export function holdAgainstFacts(): (data: PlainRecord) => Promise<boolean> {
  const facts = lookUpFacts();
  return async (data) => {
    try {
      return (await answerWithin(Promise.resolve(kindOf(data)?.isTrue?.(data, facts)), ANSWER_LIMIT_MS)) !== false;
    } catch {
      return true;
    }
  };
}

/** A notice that names nobody belongs to whoever is signed in, and goes with him. */
function isOfWorkerHere({ feedOwnerKey: ownerKey }: PlainRecord): boolean {
  const worker = readSignedInWorker();
  return worker !== null && (!ownerKey || ownerKey === feedOwnerKey(worker));
}

/** Takes out of the phone's tray what is somebody else's or no longer true. What cannot be told now stays. */
export const tidyTray = runOnceMoreWhenAsked(async () => {
  const service = getNotifications();
  const isTrue = holdAgainstFacts();
  for (const { identifier, content, deliveredAt } of (await service?.shown()) ?? []) {
    const data = { ...content.data, shownOn: deliveredAt ? toRomaniaDateKey(deliveredAt) : undefined };
    const kind = kindOf(data);
    if (!kind || useAuthStore.getState().isLoading) continue;
    const isHis = kind.outlivesSignOut || isOfWorkerHere(data);
    if (!isHis || !(await isTrue(data))) await service?.dismiss(identifier);
  }
});

/** Keeps the tray true while the worker's attendance, his records in review and his feed change. Answers its stop. */
export function keepTrayTrue(): () => void {
  const look = () => void tidyTray();
  const stops = [
    timeTrackingService.subscribe(look),
    offlineSyncService.subscribe(({ isSyncing }) => isSyncing || look()),
    useNotificationStore.subscribe(look),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
