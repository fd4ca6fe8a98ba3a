import { kioskService } from '@/services/kiosk/kioskService';
import { readStoredCredentials } from '@/store/auth/credentials';
import { onSessionOwnerChange } from '@/store/authStore';
import type { StartupEffect } from './runner';

const forget = () => kioskService.forgetRoster().catch(() => undefined);

/** After a failed read at the start nobody is signed in either, and without a network no roster would come again. */
async function forgetWhenNobodyIsStored(): Promise<void> {
  if ((await readStoredCredentials()).session_token === null) await forget();
}

/** Colleagues' names, PINs and cards stay on a phone only as long as a manager lets it serve them. */
export const forgetKioskRoster: StartupEffect = {
  name: 'kiosk_roster',
  watches: ({ session }) => [session.isLoading],
  start({ session }) {
    if (session.isLoading) return undefined;
    if (!session.isAuthenticated) forgetWhenNobodyIsStored().catch(() => undefined);
    return onSessionOwnerChange((_, before) => before && void forget());
  },
};
