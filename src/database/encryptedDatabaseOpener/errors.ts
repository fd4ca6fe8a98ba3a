/**
 * Gives the failures of opening a code that callers can branch on, carried by one error class.
 * Foreign errors are wrapped on their way out and kept as the cause.
 */
export type EncryptionErrorCode =
  | 'native_dependency_unavailable'
  | 'database_directory_unavailable'
  | 'key_invalid'
  | 'key_unavailable'
  | 'database_missing_with_key'
  | 'existing_connection_unsupported'
  | 'existing_connection_partial_state'
  | 'existing_connection_not_encrypted'
  | 'sqlcipher_unavailable'
  | 'database_unreadable'
  | 'migration_verification_failed'
  | 'migration_recovery_ambiguous'
  | 'migration_swap_failed';

export class MobileAgentV1EncryptionError extends Error {
  override readonly name = 'MobileAgentV1EncryptionError';

  constructor(
    readonly code: EncryptionErrorCode,
    message: string,
    cause?: unknown,
  ) {
    // Without a cause the options are left out, so the error gets no cause property at all, not
    // even an undefined one.
    super(message, cause === undefined ? undefined : { cause });
  }
}

/** Keeps the opener's own errors as they are and gives every other failure the given form. */
export function asEncryptionError(error: unknown, code: EncryptionErrorCode, message: string): Error {
  // A migration_swap_failed thrown deep inside thus survives an outer catch that would name it
  // migration_verification_failed.
  return error instanceof MobileAgentV1EncryptionError ? error : new MobileAgentV1EncryptionError(code, message, error);
}
