/*
 * Joins the authority snapshot with what the caller knows of the local session, the server entry
 * and the sync status, and leaves the verdict to the shared derivation.
 */
import {
  deriveSyncTruthState,
  type SyncTruthInput,
  type SyncTruthState,
} from '@/services/foundation/reliability/syncTruth';
import type { AuthoritySnapshot } from './timeTrackingService/types';

/** Whether what the phone shows of the visit has reached the server. */
export function deriveSyncTruth(
  authority: AuthoritySnapshot,
  facts: Pick<SyncTruthInput, 'hasLocalActiveSession' | 'hasServerActiveEntry' | 'syncStatus'>,
): SyncTruthState {
  // The caller's facts are spread first, so the snapshot's fields win if a wider object carries
  // the same keys.
  return deriveSyncTruthState({
    ...facts,
    authoritySource: authority.source,
    authorityConflicts: authority.conflicts,
    authorityDegradedState: authority.degradedState,
    authorityServerConflictRelation: authority.serverConflictRelation,
    authorityServerConflictProjectName: authority.serverConflictProjectName ?? null,
    bootstrappedFromServer: authority.bootstrappedFromServer,
    staleNativeProjection: authority.staleNativeProjection,
    nativeMaterializationState: authority.nativeMaterializationState,
  });
}
