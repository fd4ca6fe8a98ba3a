/*
 * Reduces whatever a local recovery attempt threw to one short code from closed lists. The
 * failure's message is tried first, then its code property, and last the structured native code,
 * whose parts are each checked against the tables here. Because only listed words get through, a
 * path or other free text in an error ends as 'unclassified'.
 */
import { errorText } from '@/utils/errorText';
import { isRecord } from '@/utils/plainData';

/**
 * Compared whole and case-sensitively, with the message as well as with the code. A new code
 * thrown in this flow must be added here, or it is reported as 'unclassified'.
 */
const KNOWN_CODES: readonly unknown[] = [
  'native_local_recovery_owner_changed',
  'native_local_recovery_invalid',
  'native_local_recovery_qualification_invalidated',
  'native_local_recovery_receipt_invalid',
  'native_local_recovery_latch_unavailable',
  'native_local_recovery_selected_bridge_unavailable',
  'native_local_recovery_not_selected_before_initialize',
  'native_local_recovery_constructor_binding_changed',
  'native_local_recovery_close_pending',
  'existing_connection_unsupported',
  'existing_connection_primary_not_ready',
  'existing_connection_epoch_unavailable',
  'existing_connection_path_mismatch',
  'existing_connection_lifecycle_changed',
  'existing_connection_file_identity_unavailable',
  'existing_connection_schema_mismatch',
  'existing_connection_epoch_changed',
  'existing_connection_restore_held',
  'existing_connection_quarantine_held',
  'existing_connection_not_dedicated',
  'offline_v2_quarantine_incomplete',
  'native_dependency_unavailable',
  'database_directory_unavailable',
  'key_invalid',
  'key_unavailable',
  'database_missing_with_key',
  'existing_connection_partial_state',
  'existing_connection_not_encrypted',
  'sqlcipher_unavailable',
  'database_unreadable',
  'ERR_SQLITE_EXISTING_ONLY_SERIALIZED',
  'ERR_SQLITE_EXISTING_ONLY_OPTIONS',
  'ERR_SQLITE_EXISTING_ONLY_PATH',
  'ERR_SQLITE_EXISTING_ONLY_UNSUPPORTED',
];

const NATIVE_STAGES: readonly unknown[] = [
  'assembly',
  'binding',
  'authority',
  'filesystemBefore',
  'header',
  'key',
  'open',
  'cipher',
  'journalMode',
  'integrity',
  'metadata',
  'control',
  'commit',
  'filesystemAfter',
];

/**
 * The details allowed depend on the family: 'busy' counts under 'storage' but not under
 * 'keychain'. The key type admits undefined because a code with too few parts leaves the family
 * undefined, and the lookup then finds nothing.
 */
const NATIVE_DETAILS = new Map<string | undefined, readonly unknown[]>([
  [
    'recovery',
    [
      'notImplemented',
      'unavailable',
      'invalidInput',
      'malformedState',
      'held',
      'contextChanged',
      'fileChanged',
      'keyUnavailable',
      'keyPolicyUnsupported',
      'databaseUnreadable',
      'partialMigration',
      'readOnlyWALUnavailable',
      'staleChallenge',
      'capacityExceeded',
    ],
  ],
  [
    'storage',
    [
      'notImplemented',
      'providerUnavailable',
      'invalidPath',
      'invalidOptions',
      'keyUnavailable',
      'invalidKey',
      'databaseMissing',
      'databaseAlreadyExists',
      'cannotOpen',
      'databaseUnreadable',
      'unsupportedSchema',
      'migrationRequired',
      'snapshotMissing',
      'snapshotMalformed',
      'snapshotTooLarge',
      'databaseTooLarge',
      'busy',
      'writeFailed',
      'closed',
    ],
  ],
  [
    'context',
    [
      'notImplemented',
      'invalidOptions',
      'invalidIdentity',
      'staleScope',
      'clockUntrusted',
      'foreignVisitUnresolved',
      'identityConflict',
      'capacityExceeded',
      'malformedStoredState',
    ],
  ],
  ['keychain', ['unavailable']],
]);

/** A failure by a code that is safe to report: free texts of the native side never pass. */
export function localRecoveryFailureCode(failure: unknown): string {
  // Only undefined means that nothing was thrown, as when a caller holds the ledger back for the
  // configuration alone.
  if (failure === undefined) return 'not_attempted';
  const message = errorText(failure);
  if (KNOWN_CODES.includes(message)) return message;
  const code = isRecord(failure) ? failure.code : undefined;
  if (typeof code !== 'string') return 'unclassified';
  if (KNOWN_CODES.includes(code)) return code;
  if (code === 'ERR_IOS_LOCAL_RECOVERY_UNCONFIRMED') return 'native_rejected';
  // 'ERR_IOS_LOCAL_RECOVERY:open:storage:busy' yields four parts and becomes
  // 'native/open/storage/busy'. With ':5' added, the fifth part lands in rest and the whole code
  // is refused, so nothing can travel along behind a valid one.
  const [prefix, stage, family, detail, ...rest] = code.split(':');
  const isNative =
    prefix === 'ERR_IOS_LOCAL_RECOVERY' &&
    rest.length === 0 &&
    NATIVE_STAGES.includes(stage) &&
    NATIVE_DETAILS.get(family)?.includes(detail);
  return isNative ? `native/${stage}/${family}/${detail}` : 'unclassified';
}
