import { useNotificationStore } from '@/store/notificationStore';
import type { CompleteSession } from '@/store/signedIn';
import { recordNotificationOpened } from './receipts';
import type { WorkerNotification } from './types';

/** The worker has it before him: it is no news any more, and its sender hears so. */
export async function readFeedItem({ id, receiptTarget }: WorkerNotification, owner: CompleteSession): Promise<void> {
  void recordNotificationOpened(receiptTarget, owner);
  await useNotificationStore.getState().markRead(id);
}
