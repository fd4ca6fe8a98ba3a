import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { readSignedInWorker } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { getNotifications } from '@/utils/notifications';
import type { PlainRecord } from '@/utils/plainData';
import { captureFeedOwner, feedOwnerKey, notificationFeed } from './feed';
import { type Facts, kindOf } from './kinds';

const FACTS: Facts = {
  // A process that has just begun may not have looked yet whether a visit is open.
  isCheckedIn: async () => timeTrackingService.isCheckedIn() || (await activeSessionPointer.read()).session !== null,
  async isInReview(record) {
    const items = await offlineSyncService.getAttendanceReviewItems(undefined, { failOnLedgerReadError: true });
    return items.some(({ recordId }) => recordId === record);
  },
  async isUnread(notificationId) {
    if (!captureFeedOwner()) return false;
    // What the office has pushed may not be in the feed yet.
    return !(await notificationFeed.listNotifications()).some(({ id, read }) => id === notificationId && read);
  },
};

/** A notice that names nobody belongs to whoever is signed in, and goes with him. */
function isOfWorkerHere({ feedOwnerKey: ownerKey }: PlainRecord): boolean {
  const worker = readSignedInWorker();
  return worker !== null && (!ownerKey || ownerKey === feedOwnerKey(worker));
}

/** Takes out of the phone's tray what is somebody else's or no longer true. What cannot be told now stays. */
export const tidyTray = runOnceMoreWhenAsked(async () => {
  const service = getNotifications();
  for (const { identifier, content } of (await service?.shown()) ?? []) {
    const data = content.data ?? {};
    const kind = kindOf(data);
    if (!kind || useAuthStore.getState().isLoading) continue;
    const isTrue = await Promise.resolve(kind.isTrue?.(data, FACTS)).catch(() => true);
    if (isTrue === false || !(kind.outlivesSignOut || isOfWorkerHere(data))) await service?.dismiss(identifier);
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
