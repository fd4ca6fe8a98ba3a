export type LegacyScopeCode =
  | 'legacy_scope_inventory_limit'
  | 'legacy_scope_unknown_schema'
  | 'legacy_scope_malformed_company'
  | 'legacy_scope_owner_unverified'
  | 'legacy_scope_auth_changed'
  | 'legacy_scope_unavailable'
  | 'legacy_scope_authority_unverified'
  | 'legacy_scope_row_owner_unverified'
  | 'legacy_scope_row_linkage_unverified'
  | 'legacy_scope_payload_unverified'
  | 'legacy_scope_inventory_changed';

/** Keeps the ledger at its old schema, unchanged, until it is proved whose rows it holds. */
export class LegacyTenantScopeHold extends Error {
  override readonly name = 'LegacyTenantScopeHold';
  readonly retryable = true;

  constructor(
    readonly code: LegacyScopeCode,
    cause?: unknown,
  ) {
    super(code, cause === undefined ? undefined : { cause });
  }
}
