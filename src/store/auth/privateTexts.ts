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

const isOneOf = (starts: readonly string[]) => (key: string) => starts.some((start) => key.startsWith(start));
const inTurn = createChain();

const sealEverything = () => keyValue.sealWhere((key) => !isOneOf(OF_THE_PHONE)(key));

const whoIsSignedIn = (state: AuthState) => (state.isAuthenticated ? (consentOwner(state).workerId ?? '') : null);

/**
 * Once a worker has left, nothing that he or an earlier one had on this phone can be read from its storage. What was not
 * sent is whole: he finds it when he comes back, and whoever reads it need not know that it was sealed.
 */
export function sealWhatOthersLeft(session: Pick<StoreApi<AuthState>, 'subscribe'>): void {
  session.subscribe((state, earlier) => {
    if (state.isLoading) return;
    const now = whoIsSignedIn(state);
    const before = earlier.isLoading ? null : whoIsSignedIn(earlier);
    if (now === before && !earlier.isLoading) return;
    // What fails is tried again at the next start; new texts are sealed all the same.
    if (now === null || before !== null) inTurn(sealEverything).catch(() => undefined);
    if (now !== null) inTurn(() => keyValue.sealWhere(isOneOf(OF_A_KIOSK))).catch(() => undefined);
  });
}
