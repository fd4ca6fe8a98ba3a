import type { StoreApi } from 'zustand';
import { keyValue } from '#platform/keyValue';
import { createChain } from '@/utils/async';
import { UNFINISHED_WIPE } from './credentials';
import { consentOwner } from './owner';
import type { AuthState } from './types';

/** Colleagues' names, cards and PINs: the phone is in many hands. */
const OF_A_KIOSK = ['@kiosk_', '@nfc_card_mappings'];
/** Needed while the keystore does not answer. They tell of nobody. */
const OF_THE_PHONE = ['@app_language', UNFINISHED_WIPE];
/** Whose texts lie in the clear: a process may die while they are sealed for the next worker. */
const OPEN_FOR = '@open_texts_worker_v1';

const isOneOf = (starts: readonly string[]) => (key: string) => starts.some((start) => key.startsWith(start));
const inTurn = createChain();

const whoIsSignedIn = (state: AuthState) => (state.isAuthenticated ? (consentOwner(state).workerId ?? '') : null);

async function sealFor(workerId: string | null): Promise<void> {
  const before = await keyValue.getItem(OPEN_FOR);
  if (workerId === null || (before !== null && before !== workerId)) {
    await keyValue.sealWhere((key) => !isOneOf(OF_THE_PHONE)(key));
  }
  if (workerId === null) return keyValue.removeItem(OPEN_FOR);
  await keyValue.sealWhere(isOneOf(OF_A_KIOSK));
  if (before !== workerId) await keyValue.setItem(OPEN_FOR, workerId);
}

/**
 * Once a worker has left, nothing that he or an earlier one had on this phone can be read from its storage. What was not
 * sent is whole: he finds it when he comes back, and whoever reads it need not know that it was sealed.
 */
export function sealWhatOthersLeft(session: Pick<StoreApi<AuthState>, 'subscribe'>): void {
  session.subscribe((state, earlier) => {
    if (state.isLoading) return;
    const now = whoIsSignedIn(state);
    // What fails is tried again at the next start.
    if (earlier.isLoading || now !== whoIsSignedIn(earlier)) inTurn(() => sealFor(now)).catch(() => undefined);
  });
}
