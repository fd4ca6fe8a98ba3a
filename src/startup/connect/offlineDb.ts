import { registerOfflineDbPartners } from '@/database/asyncStorageDb';
import { sendStorageFailureNotification } from '@/utils/notifications';

export function connectOfflineDb(): void {
  registerOfflineDbPartners({ sendStorageFailureNotification });
}
