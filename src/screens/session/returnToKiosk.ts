import { router } from 'expo-router';
import { isKioskOpen } from '@/services/kiosk/openKiosk';

/**
 * For whatever opens the tabs at the start: whoever stands before a kiosk that Android has ended must not find its
 * manager's account there. Never rejects.
 */
export async function returnToKiosk(): Promise<void> {
  if (await isKioskOpen().catch(() => false)) router.push('/kiosk');
}
