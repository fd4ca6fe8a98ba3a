import { kioskService } from '@/services/kiosk/kioskService';
import { onSessionOwnerChange } from '@/store/authStore';
import type { StartupEffect } from './runner';

/** Colleagues' names, PINs and cards stay on a phone only as long as a manager lets it serve them. */
export const forgetKioskRoster: StartupEffect = {
  name: 'kiosk_roster',
  watches: ({ session }) => [session.isLoading],
  start({ session }) {
    if (session.isLoading) return undefined;
    const forget = () => void kioskService.forgetRoster().catch(() => undefined);
    if (!session.isAuthenticated) forget();
    return onSessionOwnerChange((_, before) => before && forget());
  },
};
