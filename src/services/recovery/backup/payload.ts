/*
 * Defines what a decrypted backup contains and which storage keys belong to it, and turns its text
 * into a payload. Only the outer shape is checked here; rows, pointers and manifest are left to
 * the import, which also uses the key lists to decide what is filtered, joined or overwritten.
 */
import { ACTIVE_SESSION_STORAGE_KEY } from '@/services/attendanceCore/activeSessionPointer';
import type { PlainRecord } from '@/utils/plainData';
import { demand, importObject } from '../formats';
import type { LocalRecoveryManifest } from './manifest';
import type { SnapshotMember } from './tables';

export type OfflineV2Snapshot = Partial<Record<SnapshotMember, PlainRecord[]>>;

export interface LocalBackupPayload {
  version: 1 | 2;
  createdAt: number;
  asyncStorage: Record<string, string | null>;
  offlineV2: OfflineV2Snapshot | null;
  nativeAttendance: { projection: object; outbox: unknown[] } | null;
  integrity: { degraded: boolean; degradedReasons: string[] };
  recoveryManifest?: LocalRecoveryManifest;
}

/** Each names the visit that is open. */
export const POINTER_KEYS = [ACTIVE_SESSION_STORAGE_KEY, '@active_work_session'];
/** Each holds attendance or evidence that the backend does not have. */
export const UNSENT_LIST_KEYS = ['@expired_token_queue', '@sync_queue_dead_letter_v1', '@sample_sync_dead_letter_v1'];
export const CAPTURED_KEYS = [
  ...POINTER_KEYS,
  '@sync_queue',
  ...UNSENT_LIST_KEYS,
  '@auth_transition_timeline_v1',
  '@startup_integrity_last_scan_v1',
];

export function parsePayload(text: string): LocalBackupPayload {
  const payload: unknown = JSON.parse(text);
  demand(importObject(payload), 'Structura backup invalida.');
  demand(payload.version === 1 || payload.version === 2, `Versiune snapshot backup invalidă: ${payload.version}`);
  demand(importObject(payload.asyncStorage), 'Snapshot AsyncStorage invalid in backup.');
  // The cast vouches for no more than the checks above: createdAt, offlineV2 and the other members
  // may still have any type.
  return payload as unknown as LocalBackupPayload;
}
