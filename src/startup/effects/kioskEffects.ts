import { configureNativeCoreAgain } from '@/services/autoTracking/controller';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { kioskService } from '@/services/kiosk/kioskService';
import { readStoredCredentials } from '@/store/auth/credentials';
import { onSessionOwnerChange, useAuthStore } from '@/store/authStore';
import { followKiosk, readKiosk } from '@/store/openKiosk';
import type { StartupEffect } from './runner';

/** While the phone is a kiosk it serves them, whatever has become of its manager's session. */
async function forget(): Promise<void> {
  if (readKiosk() === false) await kioskService.forgetRoster().catch(() => undefined);
}

/** After a failed read at the start nobody is signed in either, and without a network no roster would come again. */
async function forgetWhenNobodyIsStored(): Promise<void> {
  if (useAuthStore.getState().isAuthenticated) return;
  if ((await readStoredCredentials()).session_token === null) await forget();
}

/** Colleagues' names, PINs and cards stay on a phone only as long as a manager lets it serve them. */
export const forgetKioskRoster: StartupEffect = {
  name: 'kiosk_roster',
  watches: ({ session }) => [session.isLoading],
  start({ session }) {
    if (session.isLoading) return undefined;
    const look = () => void forgetWhenNobodyIsStored().catch(() => undefined);
    look();
    const stops = [followKiosk(look), onSessionOwnerChange((_, before) => before && void forget())];
    return () => {
      for (const stop of stops) stop();
    };
  },
};

/** The phone stands at a gate, and its manager is elsewhere: the core would have her at work each morning. */
export const watchNobodyAtKiosk: StartupEffect = {
  name: 'kiosk_watches_nobody',
  start() {
    let wasKiosk = false;
    const look = () => {
      const isKiosk = readKiosk() === true;
      if (isKiosk === wasKiosk) return;
      wasKiosk = isKiosk;
      if (isKiosk) void seamlessTracking.disable();
      else configureNativeCoreAgain();
    };
    look();
    return followKiosk(look);
  },
};
